/** A virtual device's clock shows what a peer has set it to; all others follow the computer's. */
export class DeviceClocks {
    private readonly offsets = new Map<number, number>();

    /** How far the device is ahead. */
    ClockOffsetMs = (instance: number): number => this.offsets.get(instance) ?? 0;

    set(instance: number, offsetMs: number): void {
        this.offsets.set(instance, offsetMs);
    }

    ResetClock(instance: number): void {
        this.offsets.delete(instance);
    }
}

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** Such as "1 d 1 h 1 min ahead of the PC". Beside days the seconds say nothing. */
export function DescribeOffset(offsetMs: number): string {
    const seconds = Math.round(Math.abs(offsetMs) / 1000);
    if (seconds === 0) return 'in step with the PC';
    const parts: [number, string][] = [
        [Math.floor(seconds / DAY), 'd'],
        [Math.floor((seconds % DAY) / HOUR), 'h'],
        [Math.floor((seconds % HOUR) / MINUTE), 'min'],
        [seconds < DAY ? seconds % MINUTE : 0, 's'],
    ];
    const text = parts.flatMap(([count, unit]) => (count > 0 ? `${count} ${unit}` : [])).join(' ');
    return `${text} ${offsetMs > 0 ? 'ahead of' : 'behind'} the PC`;
}
