/** Comes early: in a low window the end of the help has to be scrolled to. */
const PASSWORDS_IN_CAPTURE =
    'Passwords sent to restart, silence, back up or restore a device stand in it unencrypted: whoever gets the file can read them.';

/**
 * Fields are grouped by transport under `general.network`, each with its `help` and, where needed,
 * a `name` or an `error`. The errors are plain strings, which `GetError` returns unchanged, so
 * they bring their own full stop. Keys are case-sensitive: `general.network.BACnetIP` and
 * `help.fields.bacnetIP` are different branches, and the latter shares `help.fields` with the
 * general area. The numbers are fixed text and must be kept in step with the checks they describe.
 * The lower limit of `maxMaster` moves with the station's own address: at address 5, the text
 * allows 5 to 127.
 */
export default {
    Frontend: {
        Network: {
            NetworkInterfaceSelect: {
                NoInterfacesFound: "No network adapters were found. Check the computer's network connection, then press Refresh.",
            },
        },
    },
    general: {
        network: {
            BACnetIP: {
                networkSelection: {
                    name: 'Network adapter',
                    help: 'The adapter through which BACnet/IP messages leave and arrive.<br>Broadcasts reach only its own subnet.',
                },
                udpPort: {
                    help: 'The port that the devices of the site use. The standard one is 47808 (0xBAC0); some sites keep networks apart on 47809 and up.',
                },
                recordWiresharkLog: {
                    help: `Writes every BACnet/IP message that is sent or received into the file session.pcap in the folder “sessions” of the Brindor's documents, up to 512 MB. ${PASSWORDS_IN_CAPTURE} Recording starts and stops with the next connect. Each start of the program begins a new file and keeps three earlier ones beside it. Those in which no other device speaks go first, then the oldest.`,
                },
            },
            BACnetMSTP: {
                port: {
                    help: 'The port of the RS-485 adapter. Press Refresh after plugging one in.',
                },
                baudRate: {
                    help: 'The rate of the trunk: all its devices use the same one.',
                    error: 'Choose one of the rates in the list.',
                },
                mstpAddress: {
                    help: 'The address of this Brindor on the trunk. It must be free: before it joins, the Brindor listens, and names the addresses in use if this one is taken.',
                    error: 'Enter a whole number from 0 to 127.',
                },
                maxMaster: {
                    help: 'The highest address at which other managers are looked for. One above it gets no token from this Brindor. 127 finds all of them.',
                    error: 'Enter a whole number from the MS/TP MAC address to 127.',
                },
                recordWiresharkLog: {
                    help: `Writes every frame on the trunk, tokens included, into the file session-mstp.pcap in the folder “sessions” of the Brindor's documents. ${PASSWORDS_IN_CAPTURE} Recording starts and stops with the next connect. Each start of the program begins a new file and keeps three earlier ones beside it. Those in which no other device speaks go first, then the oldest.`,
                },
            },
            BACnetSC: {
                networkSelection: {
                    name: 'Network adapter',
                    help: 'The adapter from which the connection to the hub is opened.',
                },
            },
        },
    },
    help: {
        fields: {
            bacnetIP: {
                networkAdapter:
                    'Broadcasts, such as the Who-Is of a scan, reach only the subnet of this adapter. The star marks the most likely one. "unbound" listens on all adapters and leaves the route to the operating system.',
            },
        },
    },
};
