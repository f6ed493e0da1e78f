import { Analog, PlayedFile, Restorable, Scrambled, SmallBuilding, type DeviceDescription } from '../site';

export const AIR_HANDLER = 1001;
export const LOSSY = 1004;
export const DOUBLED = 1005;
export const CHILLER = 1006;

const sensors = (count: number, name: string) =>
    Array.from({ length: count }, (_, at) =>
        Analog(`analog-input ${at + 1}`, `${name} ${at + 1}`, 20 + at / 4, 'degrees-celsius'),
    );

const supplyTrend = { id: 'trend-log 1', name: 'Supply Air Temp Log', properties: { 'buffer-size': 200 } };

/** The small building with its old devices, and a slow one, a lossy one and two that share an instance. */
export const DayBuilding = (): DeviceDescription[] => [
    ...SmallBuilding().map(device =>
        device.instance === AIR_HANDLER ? { ...device, objects: [...(device.objects ?? []), supplyTrend] } : device,
    ),
    { instance: LOSSY, name: 'Car Park', loseEvery: 9, objects: sensors(20, 'Deck Temp') },
    { instance: DOUBLED, name: 'Fan Coil East', objects: sensors(2, 'East Temp') },
    { instance: DOUBLED, name: 'Fan Coil West', objects: sensors(2, 'West Temp') },
    Restorable(CHILLER, {
        name: 'Chiller',
        // Each record fits into a frame of MS/TP.
        objects: [PlayedFile(1, Scrambled(5000)), PlayedFile(2, [40, 0, 300].map(Scrambled))],
    }),
    { instance: 1007, name: 'Heat Meter', delayMs: 400, objects: sensors(4, 'Riser Temp') },
];
