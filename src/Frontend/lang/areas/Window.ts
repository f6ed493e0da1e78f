/**
 * Words the scan dialog and the main window around it: title, scan button, empty tree and the two
 * queues. The dialog's texts stand apart in `Scan` and join the tree below as
 * `Frontend.Components.Dialog.Scan`. Its banners and badges come in variants by what narrows the
 * scan: an instance range, a network, an address, or a network and an address. `RangeInvalid`
 * covers order as well as limits, so 500 to 100 is refused although both numbers are allowed.
 */
const Scan = {
    Title: 'Scan the network',
    Subtitle: 'Asks who is there, and lists every device that answers.',
    CancelButton: 'Cancel',
    StartButton: 'Start scan',
    FilterActiveBanner: 'A filter is on: only devices in the instance range below are found.',
    FilterActiveBannerAdvanced: 'A filter under Advanced is on: only part of the site is scanned.',
    FilterActiveBannerAddress: 'Only the address under Advanced is asked.',
    WhatToDiscover: 'What to find',
    ModeHelpText:
        'Devices only sends one Who-Is and lists what answers; select a device to read it. Full goes on to read every object and property, which takes a while on a large site or a slow bus.',
    ModeDevicesOnly: 'Devices only',
    ModeDevicesOnlySubtitle: 'Which devices are there',
    ModeDevicesOnlyBadge: 'Quick',
    ModeFull: 'Full',
    ModeFullSubtitle: 'Devices, objects and properties',
    ModeFullBadge: 'More traffic',
    Filters: 'Filters',
    InstanceRangeLabel: 'Device instance',
    InstanceRangeHelpText:
        'Only devices whose instance lies in the range answer. Scan a large site range by range when answers get lost.',
    RangeInvalid: 'Enter whole numbers from 0 to 4194303, the lower one first.',
    AllOption: 'All',
    RangeOption: 'Range',
    AdvancedTitle: 'Advanced',
    AdvancedAddressNeededBadge: 'Address needed',
    AdvancedNetworkAndAddressBadge: 'One network, one address',
    AdvancedActiveBadge: 'One address',
    AdvancedNetworkBadge: 'One network',
    AdvancedIntro: 'Where the Who-Is goes. Most scans need neither.',
    NetworkLabel: 'Network',
    SpecificOption: 'Specific',
    NetworkHelpText: 'A BACnet network number, such as that of one MS/TP bus behind a router. 0 is the local network.',
    NetworkInvalid: 'Enter a network number from 0 to 65535.',
    AddressLabel: 'Send to',
    AddressBroadcastOption: 'Broadcast',
    AddressOneOption: 'One address',
    AddressHelpText:
        "Reaches a device that broadcasts don't, such as one on another IP subnet without a BBMD. Add the UDP port after a colon when it isn't 47808.",
    AddressInputLabel: 'IP address to scan',
    AddressIpOnly: 'One address can be scanned on BACnet/IP only.',
    AddressInvalid: 'Enter an IP address such as 192.168.1.10 or 192.168.1.10:47809.',
};

/**
 * `Frontend.Components` is also filled by the discovery and property areas, and the table merges
 * them part by part. If two areas gave a text the same full key, the one added later would win, so
 * a new key must be unique across them. A part may contain hyphens, as in
 * `body.action-banner.cancel.action-queue.label`, but a dot would read as a further level.
 */
export default {
    Frontend: {
        Layout: {
            Head: { AppTitle: 'Quorvane BACnet Brindor', PreRelease: 'Pre-release' },
        },
        Components: {
            ActionBanner: { Discover: 'Scan' },
            Dialog: { Scan },
            TreeView: {
                TreeView: { EmptyDeviceTree: 'No devices yet', ClickDiscoverButton: 'Click here or press Scan to find them.' },
            },
        },
    },
    body: {
        'action-banner': {
            cancel: {
                'action-queue': { label: 'Requests', 'alt-text': 'Requests waiting to be sent' },
                'process-queue': { label: 'Replies', 'alt-text': 'Replies waiting to be shown' },
            },
        },
    },
};
