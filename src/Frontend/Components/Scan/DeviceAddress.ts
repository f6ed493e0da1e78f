import { Ipv4Octets } from '../../../Common/Ipv4';
import { DEFAULT_IP_PORT } from '../../../Common/NetworkKey';

export const DEFAULT_BACNET_IP_PORT = DEFAULT_IP_PORT;

/** A typed address as keys hold it, with its port; null for what is none. */
export function NormalizeBacnetIpAddress(text: string | null | undefined): string | null {
    const [, host, port = DEFAULT_BACNET_IP_PORT] = /^([^:]*)(?::(\d{1,5}))?$/.exec(text?.trim() ?? '') ?? [];
    const groups = Ipv4Octets(host);
    if (!groups || Number(port) < 1 || Number(port) > 65535) return null;
    return `${groups.join('.')}:${Number(port)}`;
}
