/*
 * Runs each report generator over small property maps and compares the text it gives, mostly in
 * full. One shared site serves several tests, and others build maps for a single edge: hostile
 * names, equal names, or more points than there are addresses. ReportText takes a generator and a
 * map, and optionally context values such as the device info or a logger. The two gateway files
 * are also checked against each other, since they must give the same points the same addresses.
 */
import MarkdownIt from 'markdown-it';
import { describe, expect, it } from 'vitest';
import { ReadCsv } from '../../test/ReadCsv';
import type { PropertyMapRecord } from '../Common/Records/Properties';
import { GetHumanReadableTimeFromIso } from '../Common/time';
import { EdeReportGenerator } from './EdeReport';
import { VelquorConfigReportGenerator } from './Gateway/ConfigReport';
import { VelquorPointsMapGenerator } from './Gateway/PointsMap';
import { JsonReportGenerator } from './JsonReport';
import { MarkdownReportGenerator } from './MarkdownReport';
import { CsvReportGenerator } from './ObjectListReport';
import { Entry, KeptLog, Named, READ_AT, ReportText } from './testing';

/**
 * The parts of a key are physical layer, connection string, destination network, destination
 * address (empty here) and device instance. An object's key adds its type and instance.
 */
const DEVICE = '/IP/192.168.1.20:47808/0//1234';
/**
 * An answer that holds an error in place of a value; reports must treat property 22 as not read.
 */
const refused = { PropertyIdentifier: 22, PropertyAccessError: { ErrorCode: { _text: 'unknownProperty' } } };
/**
 * The keys are deliberately out of order, and the device has two entries: its bare key and its
 * Device object, 8/1234. Type 600 has no name, and its only property was refused.
 */
const site: PropertyMapRecord = {
    '/MSTP/5/1000/0A0B/9/600/1': { 22: refused },
    [DEVICE]: Entry('device', { 'object-name': 'Main Plant', 'vendor-name': 'Acme', description: 'old' }),
    [`${DEVICE}/19/1`]: Entry('multi-state-value', { 'object-name': 'Mode', 'state-text': ['Off', 'On'] }),
    [`${DEVICE}/4/1`]: Named('Fan'),
    [`${DEVICE}/2/2`]: Entry('analog-value', { 'object-name': 'Setpoint', 'cov-increment': 0.5 }),
    [`${DEVICE}/0/1`]: {
        ...Entry('analog-input', { 'object-name': 'Zone Temp', description: '', units: 62, 'low-limit': -20 }),
        22: refused,
    },
    [`${DEVICE}/8/1234`]: Entry('device', { description: 'new' }),
};

// The expected text comes from a single JSON.stringify, so order of keys, indentation and refused
// properties must all match it.
it('writes the JSON that the whole map gives', async () => {
    expect(await ReportText(JsonReportGenerator, site)).toBe(JSON.stringify(site, null, 2));
});

// The bare device key has no properties here, so its name can only come from 8/1234. That name
// also shows the escaping: an apostrophe before the equals sign and a doubled quote.
it('lists every key, and names a device by its other entry', async () => {
    const units = { 117: { PropertyIdentifier: 117, PropertyValue: { UnsignedInteger: { _text: '62' } } } };
    const map = { [DEVICE]: {}, [`${DEVICE}/8/1234`]: Named('=A"1'), [`${DEVICE}/0/1`]: units };
    expect(await ReportText(CsvReportGenerator, map)).toBe(`# Quorvane BACnet Brindor Reports
# Report Generated on,"2025-12-21 18:12:05 +01:00",by the Quorvane BACnet Brindor Version,"1.2.3"

Physical Layer,Connection String,Destination Network,Destination Address,Device Instance,Object Type,Object Instance,Object Name,Units
"IP","192.168.1.20:47808","0","","1234","8","1234","'=A""1",""
"IP","192.168.1.20:47808","0","","1234","8","1234","'=A""1",""
"IP","192.168.1.20:47808","0","","1234","0","1","","degrees-celsius"
`);
});

// Both MSTP devices have instance 9 and differ only in their address, 0A0B and 0C, so they must
// not be merged.
it('writes Markdown in order, with a Device object once and two devices of one instance apart', async () => {
    const map: PropertyMapRecord = { ...site, '/MSTP/5/1000/0C/9': Named('Twin') };
    const read = GetHumanReadableTimeFromIso(READ_AT, KeptLog().logger);
    // The description is "new" from the Device object, while the names come from the bare key. The
    // refused property 22 and the empty description of Zone Temp get no line.
    expect(await ReportText(MarkdownReportGenerator, map)).toBe(`# Quorvane BACnet Brindor Reports

Report generated on 2025-12-21 18:12:05 +01:00 by Quorvane BACnet Brindor v1.2.3

## IP: 192.168.1.20:47808

### Network: 0

#### Device: 1234 Main Plant (Acme)
- **Values read:** ${read}
- **Description (28):** new
- **Object Name (77):** Main Plant
- **Vendor Name (121):** Acme

##### Analog Input (1) - Zone Temp
- **Values read:** ${read}
- **Low Limit (59):** -20.0
- **Object Name (77):** Zone Temp
- **Units (117):** degreesCelsius

##### Analog Value (2) - Setpoint
- **Values read:** ${read}
- **COV Increment (22):** 0.5
- **Object Name (77):** Setpoint

##### Binary Output (1) - Fan
- **Values read:** ${read}
- **Object Name (77):** Fan

##### Multi State Value (1) - Mode
- **Values read:** ${read}
- **Object Name (77):** Mode
- **State Text (110):** Off | On

## MSTP: 5

### Network: 1000

#### Device: 9
- **SADR:** 0A0B

##### Object 600 (1)
- No readable property values were found.

#### Device: 9 Twin
- **SADR:** 0C
- **Values read:** ${read}
- **Object Name (77):** Twin

End of Report`);
});

it('tells in Markdown when each object was read, and which of its values are older or newer', async () => {
    const [polled, seconds] = ['2025-12-21T15:00:00.000Z', '2025-12-21T09:30:20.000Z'];
    const [read, readLater] = [READ_AT, polled].map(time => GetHumanReadableTimeFromIso(time, KeptLog().logger));
    const temperature = Entry('analog-input', { 'event-state': 0, 'object-name': 'Zone', 'present-value': 21, units: 62 });
    // The object name has a time of its own too, yet its line is expected without a remark; only
    // the present value gets one.
    temperature[77]!.PropertyValue!.lastUpdated = seconds;
    temperature[85]!.PropertyValue!.lastUpdated = polled;
    const device = Entry('device', { 'system-status': 0 });
    // This is the only value of the device, so its time becomes that of the whole entry and needs
    // no remark.
    device[112]!.PropertyValue!.lastUpdated = polled;
    const text = await ReportText(MarkdownReportGenerator, { [DEVICE]: device, [`${DEVICE}/0/1`]: temperature });
    expect(text).toContain(`#### Device: 1234
- **Values read:** ${readLater}
- **System Status (112):** operational

##### Analog Input (1) - Zone
- **Values read:** ${read}
- **Event State (36):** normal
- **Object Name (77):** Zone
- **Present Value (85):** 21.0 *(read ${readLater})*
- **Units (117):** degreesCelsius
`);
});

it('lets no text of a device format the Markdown, add HTML or begin a line', async () => {
    // Each piece would mean something in Markdown or HTML: a line break before a heading, a tag,
    // an image, code, emphasis, an entity. The backslash at the end would be swallowed by the
    // bracket that follows the vendor's name.
    const name = 'AHU_1 (east) #2\r\n# Heading <img src=x onerror=alert(1)> ![a](http://x/y) `code` *-*-25 _a_ &copy; C:\\';
    const map = { [DEVICE]: Entry('device', { 'object-name': name, 'vendor-name': name }), [`${DEVICE}/0/1`]: Named(name) };
    // With html on, a tag that was not escaped would pass into the result as a real one and be
    // caught below.
    const html = new MarkdownIt({ html: true }).render((await ReportText(MarkdownReportGenerator, map))!);
    // The ampersand is turned back last; done first, it could make new entities for the other two
    // replacements to decode.
    const read = html.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&');
    // Six places show the name: the device's heading as name and as vendor, its two property
    // lines, and the object's heading and property line.
    expect(read.split(name.replace('\r\n', ' ')).length - 1).toBe(6);
    // Looks for opening tags other than those of the report itself, and for each h1. The one match
    // is the title; a heading smuggled in by the name would be a second.
    expect(html.match(/<(?!\/|h\d|ul|li|strong|p)[^>]*>|<h1/g)).toEqual(['<h1']);
});

describe('the EDE file', () => {
    it('has numbers as numbers, a Device object once, and COV only where an increment was read', async () => {
        const lines = (await ReportText(EdeReportGenerator, site))!.split('\n');
        // 17 columns make 16 separators, even in a line with a single cell.
        expect(lines[0]).toBe(`# Engineering-Data-Exchange - B.I.G.-EU${';'.repeat(16)}`);
        expect(lines[7]).toBe(`#mandatory${';mandatory'.repeat(4)}${';optional'.repeat(12)}`);
        expect(lines[8]).toMatch(/^# keyname;device obj.-instance;object-name;/);
        const address = 'IP|192.168.1.20:47808|NET0';
        // Device 9 comes before 1234 although the sort puts instances, not networks, first. Only
        // Setpoint has an increment that was read, so it alone supports COV; Zone Temp has the
        // refused one and gets N.
        expect(lines.slice(9)).toEqual([
            'Device9Object6001;9;;600;1;;;;;N;N;;;;;MSTP|5|NET1000|ADDR0A0B;',
            `Device1234ZoneTemp;1234;Zone Temp;0;1;;;;;N;N;;-20.0;;62;${address};`,
            `Device1234Setpoint;1234;Setpoint;2;2;;;;;Y;Y;;;;;${address};`,
            `Device1234Fan;1234;Fan;4;1;;;;;Y;N;;;;;${address};`,
            `Device1234MainPlant;1234;Main Plant;8;1234;new;;;;N;N;;;;;${address};`,
            `Device1234Mode;1234;Mode;19;1;;;;;Y;N;;;Off | On;;${address};`,
        ]);
    });

    it('gives every object a key name of its own, and a spreadsheet no formula', async () => {
        const long = 'x'.repeat(70);
        // The two Chinese names leave no letter or digit, the two long ones are equal, and the
        // last three hold quotes, formulas and separators.
        const names = ['送风', '回风', long, long, ' "=HYPERLINK(1)"', '-1+2;\r\nb', 'x;=1+1'];
        const map = Object.fromEntries(names.map((name, index) => [`${DEVICE}/0/${index}`, Named(name)]));
        // The same device instance, type and object instance on another address: even the ending
        // made of type and instance is taken, which forces the x2.
        map['/IP/192.168.1.21:47808/0//1234/0/1'] = Named('回风');
        const deviceInfo = { deviceInstance: 1234, vendorName: 'UnknownVendor', deviceName: 'AHU-1' };
        const text = (await ReportText(EdeReportGenerator, map, { deviceInfo }))!;
        expect(text).toContain(`;"x,'=1+1";`); // else it would be two fields where commas count too
        const rows = ReadCsv(text, ';');
        // The vendor is the folder default and is left out of the project name.
        expect(rows[1]![1]).toBe('AHU-1 - Device 1234');
        // The key names all start with AHU1. The long name is cut to 4 + 60 characters, and its
        // twin to 4 + 48 so that the 12 of analoginput3 fit within 64.
        expect(rows.slice(9).map(([keyName, , name]) => [keyName, name])).toEqual([
            ['AHU1', '送风'],
            ['AHU1analoginput1', '回风'],
            ['AHU1analoginput1x2', '回风'],
            [`AHU1${'x'.repeat(60)}`, long],
            [`AHU1${'x'.repeat(48)}analoginput3`, long],
            ['AHU1HYPERLINK1', '"=HYPERLINK(1)"'],
            ['AHU112b', "'-1+2,  b"],
            ['AHU1x11', "x,'=1+1"],
        ]);
    });
});

describe("the gateway's files", () => {
    // Finds each table by a line that holds only its title, skips the line of column names and
    // takes rows up to the first empty line. The padding around commas is reduced to one space. A
    // report that was not written counts as empty text and gives no tables.
    const tablesOf = (text = '', title: string) =>
        [...text.matchAll(new RegExp(`^${title}\n.*\n((?:.+\n)+)`, 'gm'))].map(([, rows = '']) =>
            rows
                .trim()
                .split('\n')
                .map(row => row.split(/ *, /).join(' ').trim()),
        );

    it('agree on every point and its address', async () => {
        // Adds a second IP device whose object has no properties, and so is named AI 7, and an
        // MSTP device that must appear in neither file.
        const map = { ...site, '/IP/192.168.1.99:47808/0//2000/0/7': {}, '/MSTP/5/0//3/0/1': {} };
        // Multi-state points take the first registers, so Mode is at 0 and the floats follow at 1,
        // 3 and 5, two registers each. Coils are counted separately, which is why Fan is at 0 as
        // well.
        expect(await ReportText(VelquorPointsMapGenerator, map))
            .toBe(`# Generated by Quorvane Modbus Brindor v2.2.4 on 2025-12-21T18:12:05.345+01:00
# Quorvane Modbus Map v1
# scope: tcp|192.168.1.20:502|unit:1
# map: Device Map
# updatedAt: 2025-12-21T18:12:05.345+01:00
Offset,FunctionCode,Label,DataType,Units
0,3,Mode,uint16,
1,3,Zone Temp,float32_abcd,degreesCelsius
3,3,AI 7,float32_abcd,
5,3,Setpoint,float32_abcd,
0,1,Fan,uint16,`);

        const config = await ReportText(VelquorConfigReportGenerator, map);
        expect(config).toContain('// Devices: 2, Supported Objects: 5\n');
        expect(config).toContain('// 1     2025 Dec 21 QRV Created by');
        expect(config).toContain('\nData_Array_Name    , Data_Format  , Data_Array_Length\n');
        expect(tablesOf(config, 'Data_Arrays')).toEqual([['DA_FLOATS FLOAT 8', 'DA_BOOLS BIT 2', 'DA_UINT16 UINT16 2']]);
        // The first table polls the devices, with groups in the order analog, binary, multi;
        // within analog, AI 7 of the second device precedes AV 2 of the first. The second table
        // offers the ranges in order of address: the floats start at 1 and count 3 points, not
        // their 6 registers.
        expect(tablesOf(config, 'Map_Descriptors')).toEqual([
            [
                '1234_AI1_ZoneTemp DA_FLOATS 0 RDBC BACnetNode_1234 AI 1 Present_Value 3.000s',
                '2000_AI7_AI7 DA_FLOATS 1 RDBC BACnetNode_2000 AI 7 Present_Value 3.000s',
                '1234_AV2_Setpoint DA_FLOATS 2 RDBC BACnetNode_1234 AV 2 Present_Value 3.000s',
                '1234_BO1_Fan DA_BOOLS 0 RDBC BACnetNode_1234 BO 1 Present_Value 3.000s',
                '1234_MV1_Mode DA_UINT16 0 RDBC BACnetNode_1234 MV 1 Present_Value 3.000s',
            ],
            [
                'MBMD_UINT16_RANGE DA_UINT16 0 Passive ModbusServer FC03 0 1',
                'MBMD_FLOATS_RANGE DA_FLOATS 0 Passive ModbusServer Float_Reg 1 3',
                'MBMD_BOOLS_RANGE DA_BOOLS 0 Passive ModbusServer FC01 0 1',
            ],
        ]);
    });

    // The multi-state point takes register 0, so analog input n starts at 1 + 2n. Number 32766
    // takes 65533 and 65534; the next would need 65535 and 65536, one past the end. Of 32,770
    // inputs 3 are left out.
    it('leave out the points beyond the last address, and the log counts them', async () => {
        const map: PropertyMapRecord = { [`${DEVICE}/19/1`]: {}, [`${DEVICE}/3/1`]: {} };
        for (let instance = 0; instance < 32_770; instance++) map[`${DEVICE}/0/${instance}`] = {};
        const { lines, logger } = KeptLog();
        const points = (await ReportText(VelquorPointsMapGenerator, map))!.split('\n');
        // The binary input is planned after the inputs that found no room, and still gets its
        // coil, since that area has its own count.
        expect(points.slice(-2)).toEqual(['65533,3,AI 32766,float32_abcd,', '0,1,BI 1,uint16,']);
        const [polled] = tablesOf(await ReportText(VelquorConfigReportGenerator, map, { logger }), 'Map_Descriptors');
        // 32,767 analog inputs, one binary and one multi-state point.
        expect(polled).toHaveLength(32_769);
        // The logger went to the configuration file's generator alone, and exactly one line is
        // expected for all three points.
        expect(lines).toEqual([expect.stringContaining('leave out 3 point(s)')]);
    });

    it('are not written without a point on BACnet/IP', async () => {
        // Objects of type 8 and 17 are not among the types the gateway polls, and the analog input
        // is not on BACnet/IP.
        const map = { [DEVICE]: {}, [`${DEVICE}/17/1`]: {}, '/MSTP/5/0//3/0/1': {} };
        for (const generator of [VelquorConfigReportGenerator, VelquorPointsMapGenerator])
            expect(await ReportText(generator, map)).toBeUndefined();
    });
});
