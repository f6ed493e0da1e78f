/** The settings and services that every hosted device gets once the stack holds it. */
import { messageOf } from '../../../Common/Unknown';
import type { BACnetStack } from '../../contracts';
import { NameIn, NumberIn } from '../objects/Names';
import { log } from './ServerLog';

const BACNET_SEGMENTATION_SEGMENTED_RECEIVE = 2;

export function BuildSegmentationSettings(deviceInstance: number) {
    return {
        deviceInstance,
        segmentationSupported: BACNET_SEGMENTATION_SEGMENTED_RECEIVE,
        // A count that the field of a confirmed request encodes exactly (clause 20.1.2.4).
        maxSegmentsAccepted: 32,
        apduSegmentTimeoutMilliseconds: 5000,
        proposedWindowSize: 16,
        actualWindowSize: 16,
        maxSegmentsTransmittable: 64,
        enabled: true,
    };
}

export type SegmentationSettings = ReturnType<typeof BuildSegmentationSettings>;

export const SegmentationArgumentList = (settings: SegmentationSettings): Parameters<BACnetStack['SetSegmentationEnabled']> => [
    settings.deviceInstance,
    settings.segmentationSupported,
    settings.maxSegmentsAccepted,
    settings.apduSegmentTimeoutMilliseconds,
    settings.proposedWindowSize,
    settings.actualWindowSize,
    settings.maxSegmentsTransmittable,
    settings.enabled,
];

/** Without it no peer may answer a large read of ours in segments. Never throws. */
export function ConfigureSegmentation(stack: BACnetStack, deviceInstance: number): boolean {
    const settings = BuildSegmentationSettings(deviceInstance);
    const text = `device-instance: ${deviceInstance}, settings: ${JSON.stringify(settings)}`;
    try {
        const isTaken = stack.SetSegmentationEnabled(...SegmentationArgumentList(settings));
        if (isTaken) log.debug(`Segmentation enabled. ${text}`);
        else log.error(`The stack refused the segmentation settings, so the device keeps advertising no segmentation. ${text}`);
        return isTaken;
    } catch (error) {
        log.error(`Failed to enable segmentation. device-instance: ${deviceInstance}, error: ${messageOf(error)}`);
        return false;
    }
}

/** The notification services are for the subscriptions that we make as a client: without them the stack would reject those. */
const OPTIONAL_SERVICE_NAMES = [
    'i-am',
    'read-property-multiple',
    'write-property',
    'write-property-multiple',
    'confirmed-cov-notification',
    'unconfirmed-cov-notification',
    'confirmed-cov-notification-multiple',
    'unconfirmed-cov-notification-multiple',
    'confirmed-event-notification',
    'unconfirmed-event-notification',
    'atomic-read-file',
    'atomic-write-file',
];

export function OptionalServiceIds(): number[] {
    return OPTIONAL_SERVICE_NAMES.flatMap(name => {
        const service = NumberIn('BACnetServicesSupported', name);
        if (service === undefined) log.error(`Unknown BACnetServicesSupported name, not enabled: ${name}`);
        return service ?? [];
    });
}

export function EnableOptionalServices(stack: BACnetStack, deviceInstance: number): void {
    for (const service of OptionalServiceIds()) {
        const text = `${service}, name: ${NameIn('BACnetServicesSupported', service)}`;
        log.debug(`Enabling service: ${text}`);
        if (!stack.SetServiceEnabled(deviceInstance, service, true)) log.error(`Failed to enable service: ${text}`);
    }
}
