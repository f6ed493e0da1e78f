/*
 * Keeps the fields of the scan dialog in one reactive form and derives the parsed numbers,
 * problems, banner and badge from it. The selected key presets the form once, when the function is
 * called; a later selection needs a new call. Validate records the attempt to start, which lets
 * problems show, and either gives the options for the scan or undefined. The store of own devices
 * is used during setup, so Pinia must be active by then.
 */
import { computed, reactive, watch } from 'vue';
import { DESTINATION_ADDRESS_BROADCAST, networkKeyDecoder } from '../../../Common/NetworkKey';
import type { SettingsRecord } from '../../../Common/Settings';
import type { ScanOptions } from '../../BACnetActions/DiscoverTool';
import { DeviceNetworkKey } from '../../Common/Values/KeyParts';
import { deviceTree } from '../../stores/DeviceTreeDatabase';
import { IsFromBefore } from '../../stores/FromBefore';
import { useOwnDevicesStore } from '../../stores/OwnDevices';
import { NormalizeBacnetIpAddress } from './DeviceAddress';

/**
 * Serves as the preset and as the highest network number that is accepted.
 */
export const DEFAULT_NETWORK = DESTINATION_ADDRESS_BROADCAST;
export const DEFAULT_LOW_LIMIT = 0;
/**
 * Also the upper bound of a valid range: 4194304 is refused.
 */
export const DEFAULT_HIGH_LIMIT = 4194303;

/** Numbers stay the text that was typed. */
const unfiltered = () => ({
    instanceFilter: 'all' as 'all' | 'range',
    networkFilter: 'all' as 'all' | 'specific',
    addressFilter: 'broadcast' as 'broadcast' | 'one',
    low: String(DEFAULT_LOW_LIMIT),
    high: String(DEFAULT_HIGH_LIMIT),
    network: String(DEFAULT_NETWORK),
    addressText: '',
    advancedOpen: false,
    startAttempted: false,
});

/** NaN, which fails every comparison, for what is no whole number. */
const wholeNumber = (text: string, whenEmpty = NaN) => (/^\d*$/.test(text.trim()) ? Number(text.trim() || whenEmpty) : NaN);

/** The choices of the scan dialog and what follows from them. Problems, banner and badge are keys of its texts. */
export function useScanForm(networkKey: string, networks: SettingsRecord['network']) {
    // The mode stands outside the filters, so resetting those leaves it as chosen.
    const form = reactive({ mode: 'devicesOnly' as 'devicesOnly' | 'devicesAndProperties', ...unfiltered() });
    // Newcomers have only this Brindor to click on, and nobody looks for that.
    const isOurs = ['own', 'routed'].includes(useOwnDevicesStore().HostedKindOf(networkKey) ?? '');
    // Who has come to another building wants to know who is there.
    const isLeftBehind = IsFromBefore(deviceTree.GetDevice(DeviceNetworkKey(networkKey)));
    // An empty key selects no device, which leaves the form unfiltered.
    const selected = networkKeyDecoder.GetNetworkObject(isOurs || isLeftBehind ? '' : networkKey);
    const ipConnected = networks.BACnetIP.enabled;

    // Compared with false itself, because instance 0 is a device too and would fail a plain truth
    // test.
    if (selected.deviceInstance !== false) {
        form.mode = 'devicesAndProperties';
        form.instanceFilter = 'range';
        form.networkFilter = 'specific';
        form.low = form.high = String(selected.deviceInstance);
        form.network = String(selected.destinationNetwork);
    }

    const hasRange = computed(() => form.instanceFilter === 'range');
    const hasNetwork = computed(() => form.networkFilter === 'specific');
    const hasAddress = computed(() => form.addressFilter === 'one');

    // Disabled fields show what holds, not what was typed before.
    const { low, high, network } = unfiltered();
    // Registered after the preset above, which it would otherwise overwrite with the defaults. It
    // runs at once on every switch, on or off, so code that sets both the filter and its limits
    // must set the filter first.
    watch(hasRange, () => Object.assign(form, { low, high }), { flush: 'sync' });
    watch(hasNetwork, () => (form.network = network), { flush: 'sync' });

    // An empty limit means the end of the full range, whereas an empty network number below
    // becomes NaN and is refused.
    const lowLimit = computed(() => wholeNumber(form.low, DEFAULT_LOW_LIMIT));
    const highLimit = computed(() => wholeNumber(form.high, DEFAULT_HIGH_LIMIT));
    const destinationNetwork = computed(() => wholeNumber(form.network));
    // Stays empty while BACnet/IP is disabled, so choosing one address then counts as missing,
    // whatever was typed.
    const targetAddress = computed(() => (hasAddress.value && ipConnected && NormalizeBacnetIpAddress(form.addressText)) || '');

    // Written as a negation so that NaN comes out as invalid; testing for low > high would let it
    // pass. No lower bound is needed, as a minus sign is already no digit.
    const rangeInvalid = computed(() => !(lowLimit.value <= highLimit.value && highLimit.value <= DEFAULT_HIGH_LIMIT));
    const networkInvalid = computed(() => !(destinationNetwork.value <= DEFAULT_NETWORK));
    const addressMissing = computed(() => hasAddress.value && !targetAddress.value);

    // Range and network complain only after an attempt to start; the address does so as soon as
    // something is typed.
    const problems = computed(() => ({
        range: rangeInvalid.value && form.startAttempted && 'RangeInvalid',
        network: networkInvalid.value && form.startAttempted && 'NetworkInvalid',
        address: addressMissing.value && (form.startAttempted || form.addressText.trim() !== '') && 'AddressInvalid',
    }));

    // The first active filter wins: a preset device sets both range and network, and gets the
    // banner of the range.
    const banner = computed(() => {
        if (hasRange.value) return 'FilterActiveBanner';
        if (hasNetwork.value) return 'FilterActiveBannerAdvanced';
        return hasAddress.value && 'FilterActiveBannerAddress';
    });

    // Tells what is hidden in the closed advanced part, so there is none while it is open. A
    // missing address comes before the filters that are in force.
    const badge = computed(() => {
        if (form.advancedOpen) return false;
        if (addressMissing.value) return 'AdvancedAddressNeededBadge';
        if (hasAddress.value) return hasNetwork.value ? 'AdvancedNetworkAndAddressBadge' : 'AdvancedActiveBadge';
        return hasNetwork.value && 'AdvancedNetworkBadge';
    });

    /** What the scan starts with; undefined, with the faulty field brought into view, when it can't. */
    function Validate(): ScanOptions | undefined {
        // Stays set until the filters are reset, so from now on the problems follow each change of
        // the fields.
        form.startAttempted = true;
        // The range is left out, since its fault doesn't call for the advanced part.
        if (networkInvalid.value || addressMissing.value) form.advancedOpen = true;
        if (rangeInvalid.value || networkInvalid.value || addressMissing.value) return undefined;
        // What is known of other devices need not be asked again.
        const instance = selected.deviceInstance;
        // The selection counts only while both limits still name it: 17 to 17 keeps the key of
        // device 17, but 17 to 20 sends an empty key.
        const isSelectedAlone = instance !== false && lowLimit.value === instance && highLimit.value === instance;
        return {
            networkKey: (isSelectedAlone && networkKeyDecoder.GetDeviceNetworkKey(networkKey)) || '',
            networks,
            devices: true,
            devicesObjectsAndProperties: form.mode === 'devicesAndProperties',
            properties: {
                broadcast: !hasNetwork.value,
                destinationNetwork: destinationNetwork.value,
                lowLimit: lowLimit.value,
                highLimit: highLimit.value,
                targetAddress: targetAddress.value,
                addressRequested: hasAddress.value,
            },
        };
    }

    // Also closes the advanced part and forgets the attempt to start, which silences the problems.
    const ResetFilters = () => void Object.assign(form, unfiltered());

    return { form, ipConnected, hasRange, hasNetwork, hasAddress, problems, banner, badge, Validate, ResetFilters };
}
