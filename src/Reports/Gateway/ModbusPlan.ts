import { NETWORK_TYPE_IP } from '../../Common/NetworkKey';
import type { ReportData, ReportDevice, ReportEntry } from '../ReportData';
import { extractStringValue, PROPERTY_IDS } from '../ValueText';

/** Where a gateway that polls the BACnet/IP devices offers their values to Modbus/TCP clients. */

export const MODBUS_DEFAULTS = {
    adapterName: 'N1',
    connectionProtocol: 'Modbus/TCP',
    ipPort: 502,
    nodeName: 'ModbusServer',
    nodeId: 1,
    addressModel: 'PDU',
    nodeOfflineResponse: 'Zero_Data',
};

/** An address has 16 bits. */
const ADDRESSES_PER_AREA = 65_536;

export interface ModbusGroupConfig {
    /** The numbers of its object types by the gateway's shorthand, in the order of their points. */
    types: Record<string, number>;
    dataArrayName: string;
    dataFormat: string;
    modbusArea: 'Holding_Register' | 'Coil';
    /** Addresses for each point. */
    registerCount: number;
    serverDataType: string;
    /** As the points map names it. */
    mapDataType: string;
}

const MODBUS_GROUP_CONFIGS = {
    analog: {
        types: { AI: 0, AO: 1, AV: 2, LSP: 21 },
        dataArrayName: 'DA_FLOATS',
        dataFormat: 'FLOAT',
        modbusArea: 'Holding_Register',
        registerCount: 2,
        serverDataType: 'Float_Reg',
        mapDataType: 'float32_abcd',
    },
    binary: {
        types: { BI: 3, BO: 4, BV: 5 },
        dataArrayName: 'DA_BOOLS',
        dataFormat: 'BIT',
        modbusArea: 'Coil',
        registerCount: 1,
        serverDataType: 'FC01',
        mapDataType: 'uint16',
    },
    multi: {
        types: { MI: 13, MO: 14, MV: 19 },
        dataArrayName: 'DA_UINT16',
        dataFormat: 'UINT16',
        modbusArea: 'Holding_Register',
        registerCount: 1,
        serverDataType: 'FC03',
        mapDataType: 'uint16',
    },
} satisfies Record<string, ModbusGroupConfig>;

type GroupKey = keyof typeof MODBUS_GROUP_CONFIGS;

export const MODBUS_GROUP_ORDER: readonly GroupKey[] = ['analog', 'binary', 'multi'];
const MODBUS_ADDRESS_GROUP_ORDER: readonly GroupKey[] = ['multi', 'analog', 'binary'];
const SUPPORTED_TYPES = new Set(Object.values(MODBUS_GROUP_CONFIGS).flatMap(({ types }) => Object.values(types)));

export interface ModbusPoint {
    object: ReportEntry;
    /** The shorthand of its type. */
    bacnetType: string;
    dataArrayOffset: number;
    /** As on the wire, from 0. */
    modbusAddress: number;
}

export interface ModbusGroup extends ModbusGroupConfig {
    key: GroupKey;
    points: ModbusPoint[];
}

export interface ModbusPlan {
    devices: readonly ReportDevice[];
    /** The groups that have points, in the order of their addresses. */
    groups: ModbusGroup[];
    totalPoints: number;
    /** Objects for which no address was left. */
    leftOut: number;
}

export const PointName = ({ object, bacnetType }: ModbusPoint): string =>
    extractStringValue(object.properties, PROPERTY_IDS.objectName) || `${bacnetType} ${object.objectInstance}`;

/** None when no BACnet/IP device has an object that the gateway can poll. */
export function BuildModbusPlan(data: ReportData): ModbusPlan | undefined {
    const devices = data.devices.filter(
        ({ physicalLayer, objects }) =>
            physicalLayer === NETWORK_TYPE_IP && objects.some(object => SUPPORTED_TYPES.has(object.objectType)),
    );
    if (devices.length === 0) return undefined;

    const plan: ModbusPlan = { devices, groups: [], totalPoints: 0, leftOut: 0 };
    const objects = devices.flatMap(device => device.objects);
    const next = { Holding_Register: 0, Coil: 0 };
    for (const key of MODBUS_ADDRESS_GROUP_ORDER) {
        const group: ModbusGroup = { ...MODBUS_GROUP_CONFIGS[key], key, points: [] };
        const { modbusArea, registerCount, points } = group;
        for (const [bacnetType, objectType] of Object.entries(group.types)) {
            for (const object of objects.filter(candidate => candidate.objectType === objectType)) {
                const modbusAddress = next[modbusArea];
                if (modbusAddress + registerCount > ADDRESSES_PER_AREA) {
                    plan.leftOut++;
                    continue;
                }
                points.push({ object, bacnetType, dataArrayOffset: points.length, modbusAddress });
                next[modbusArea] += registerCount;
            }
        }
        if (points.length > 0) plan.groups.push(group);
        plan.totalPoints += points.length;
    }
    return plan;
}
