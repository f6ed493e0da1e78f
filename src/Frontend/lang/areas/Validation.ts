/**
 * Words the refusals for connection parameters, device instances and datatypes. A refusal is
 * either a record with a `message` and perhaps an `example`, or a plain string; `GetError` takes
 * both. `instanceLimit` builds the record for one end of the instance range: 'highest' gives "The
 * highest device instance must be from 0 to 4194303". That limit is the largest 22-bit number,
 * 2^22 - 1.
 */
const instanceLimit = (which: string) => ({ OutOfRange: { message: `The ${which} device instance must be from 0 to 4194303` } });

export default {
    validation: {
        BACnetParameters: {
            NetworkType: { InvalidNetworkType: { message: 'The network type must be IP, MSTP or SC' } },
            Broadcast: { InvalidBroadcast: { message: 'Broadcast must be on or off' } },
            ConnectionString: {
                IpAddress: {
                    Empty: { message: 'Enter an IP address', example: '192.168.1.10:47808' },
                    InvalidIp: {
                        message: 'An IP address is four numbers from 0 to 255 with dots between',
                        example: '192.168.1.10',
                    },
                    InvalidPort: { message: 'The port must be a number from 0 to 65535', example: '192.168.1.10:47808' },
                },
                MacAddress: { InvalidMstpAddress: { message: 'An MS/TP MAC address is a number from 0 to 255' } },
                BroadcastedAddress: { message: 'This is a broadcast: every device on the network receives it.' },
            },
            DestinationNetwork: { OutOfRange: { message: 'The destination network must be from 0 to 65535' } },
            DestinationAddress: {
                Empty: { message: "A remote network needs the device's address on it", example: '0A' },
                InvalidLength: { message: 'The destination address has at most 20 hex digits' },
                InvalidString: { message: 'The destination address takes hex digits only', example: '0A' },
            },
            DeviceInstance: {
                OutOfRange: { message: 'The lowest device instance is above the highest' },
                HighLimit: instanceLimit('highest'),
                LowLimit: instanceLimit('lowest'),
            },
        },
    },
    Frontend: {
        Common: {
            Validators: {
                DataType: {
                    DatatypeRequired: 'Choose a datatype.',
                    DatatypeInvalidStringType: 'No BACnet datatype has this name.',
                    DatatypeInvalidNumberType: 'A datatype number must be from 0 to 12.',
                },
            },
        },
    },
};
