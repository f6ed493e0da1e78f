/** The parameters of clause 9.5.3, under the names that the diagnostics show; times in milliseconds. */
export interface Parameters {
    Nmax_info_frames: number;
    Nmax_master: number;
    Npoll: number;
    Nretry_token: number;
    Nmin_octets: number;
    Tframe_abort: number;
    Tframe_gap: number;
    Tno_token: number;
    Tpostdrive: number;
    Treply_delay: number;
    Treply_timeout: number;
    Troff: number;
    Tslot: number;
    Tturnaround: number;
    Tusage_delay: number;
    Tusage_timeout: number;
    Nbaud_rate: number;
}

/** Announced by our Network Port object too. */
export const MAX_INFO_FRAMES = 10;

const BITS_PER_OCTET = 10;

export const octetsTime = (octets: number, baudRate: number) => (octets * BITS_PER_OCTET * 1000) / baudRate;

/** USB adapters hand octets over up to 16 ms late: hence the long timeouts. Our successor may have such a one too. */
export function parametersFor(baudRate: number, maxMaster: number): Parameters {
    const bits = (count: number) => Number(((count * 1000) / baudRate).toFixed(3));
    return {
        Nmax_info_frames: MAX_INFO_FRAMES,
        Nmax_master: maxMaster,
        Npoll: 50,
        Nretry_token: 1,
        Nmin_octets: 4,
        Tframe_abort: 30,
        Tframe_gap: bits(20),
        Tno_token: 500,
        Tpostdrive: bits(15),
        Treply_delay: 200,
        Treply_timeout: 285,
        Troff: bits(30),
        Tslot: 10,
        Tturnaround: bits(40),
        Tusage_delay: 15,
        Tusage_timeout: 33 + bits(120),
        Nbaud_rate: baudRate,
    };
}
