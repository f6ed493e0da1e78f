/*
 * Runs the validators through the index that hands them out, so it covers their registration as
 * well as their rules. A refusal is recognized by a piece of its localized message, so the
 * language texts take part in the outcome too.
 */
import { expect, it } from 'vitest';
import { Validators } from '.';

const { validator: request } = Validators.ValidatorBACnetParameters;
const { validator: mstp } = Validators.ValidatorMstpSettings;
/**
 * Wraps the bare value in the record that the datatype validator expects.
 */
const datatype = (value: unknown) => Validators.ValidatorDataType.validator.function({ datatype: value });

// Each row holds a function, so the check runs inside its own test. The expected value is true or
// a part of the message.
it.each<[() => unknown, true | string]>([
    [() => request.ValidateConnectionString('IP', '192.168.1.20:47808'), true],
    [() => request.ValidateConnectionString('IP', ''), 'Enter an IP address.\nExample: `192.168.1.10:47808`'],
    [() => request.ValidateConnectionString('IP', '192.168.001.20'), 'four numbers'],
    [() => request.ValidateConnectionString('IP', '192.168.1.20:'), 'The port'],
    [() => request.ValidateConnectionString('MSTP', '12'), 'MS/TP MAC'],
    [() => request.ValidateNetworkType(0), 'network type'],
    [() => request.ValidateBroadcast('true'), 'on or off'],
    [() => request.ValidateDestinationNetwork(65536), 'from 0 to 65535'],
    [() => request.ValidateDestinationAddress('no hex', 65535), true],
    [() => request.ValidateDestinationAddress('', 5), 'remote network'],
    [() => request.ValidateDestinationAddress('0'.repeat(21), 5), 'at most 20'],
    [() => request.ValidateDestinationAddress('', -1), 'hex digits only'],
    [() => request.ValidateDeviceInstanceLowLimit(5, 10), 'above the highest'],
    [() => request.ValidateDeviceInstanceHighLimit(4194304, 0), 'The highest device instance'],
    [() => request.ValidateDeviceInstanceLowLimit(4194304, 0), true],
    [
        () => request.CheckForWarnings({ networkType: 'IP', connectionString: '255.255.255.255' })[0]?.broadcastedMessage,
        'broadcast',
    ],
    [() => datatype('0'), true],
    [() => datatype('PriorityArray'), true],
    [() => datatype('Real'), 'this name'],
    [() => datatype(13), 'from 0 to 12'],
    [() => datatype(''), 'Choose'],
])('%s', (check, verdict) => expect(check()).toEqual(verdict === true || expect.stringContaining(verdict)));

it('takes only MS/TP settings with which the token comes round', () => {
    // The rate is compared strictly, so the text "9600" fails while the number 19200 passes.
    expect([19200, 4800, '9600'].map(mstp.validateBaudRate)).toEqual([true, false, false]);
    expect([127, 128, 1.5].map(mstp.validateMstpAddress)).toEqual([true, false, false]);
    // Max_Manager is 6 here: a station at 6 is still reached and one at 7 is not. An empty address
    // is no integer, so the comparison is skipped and only Max_Manager itself is checked.
    expect([6, 7, ''].map(address => mstp.validateMaxMaster(6, address))).toEqual([true, false, true]);
});
