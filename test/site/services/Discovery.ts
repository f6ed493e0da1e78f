import { textOf, utf8 } from '../../../src/Platform/BACnetStack/Codec/CharacterSets';
import type { PlayedDevice } from '../PlayedDevice';
import type { RequestOf, SiteService } from '../Service';

const isMeant = ({ instance }: PlayedDevice, range: RequestOf<'whoIs'>) =>
    instance >= (range.deviceInstanceRangeLowLimit ?? 0) && instance <= (range.deviceInstanceRangeHighLimit ?? Infinity);

export default {
    unconfirmed: {
        whoIs(device, range, peer) {
            if (isMeant(device, range)) device.announce(device.traits.unicastIAm ? peer : undefined);
        },
        whoHas(device, { object: wanted, ...range }) {
            if (!isMeant(device, range)) return;
            const found =
                'objectName' in wanted
                    ? device.objects.find(object => object.get('object-name') === textOf(wanted.objectName))
                    : device.object(wanted.objectIdentifier);
            if (!found) return;
            const objectName = utf8(String(found.get('object-name')));
            device.tell('iHave', { deviceIdentifier: device.self.id, objectIdentifier: found.id, objectName });
        },
    },
    network: {
        whoIsRouterToNetwork(station, { networkNumber }) {
            const networkNumbers = [...station.networks.keys()].filter(routed => routed === (networkNumber ?? routed));
            if (networkNumbers.length > 0) station.sendNetworkMessage('iAmRouterToNetwork', { networkNumbers });
        },
    },
} satisfies SiteService;
