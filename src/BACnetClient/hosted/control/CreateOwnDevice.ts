import { BrindorConfiguration } from '../../config/BrindorConfiguration';
import type { NetworkPorts, OwnDevice } from '../../contracts';
import { BACnetServer, type ServerOptions } from '../server/BACnetServer';
import { BrindorControl, type ControlOptions } from './BrindorControl';

export type OwnDeviceOptions = Pick<ServerOptions, 'stack' | 'clock' | 'getAdapter'> &
    Pick<ControlOptions, 'messenger' | 'clock' | 'connections'> & { configuration?: BrindorConfiguration };

/** Puts the program's own device together. `connections` is not asked before `Register`. */
export function CreateOwnDevice({ configuration = new BrindorConfiguration(), ...options }: OwnDeviceOptions) {
    const server = new BACnetServer({ ...options, configuration, added: () => control.ScheduleStartupIAm() });
    const control: BrindorControl = new BrindorControl({ ...options, configuration, server });
    return {
        ports: server.ports as NetworkPorts,
        StartDB: () => server.StartDB(),
        Register: () => control.Register(),
        BuildState: () => control.BuildState(),
        GetLocalDeviceInstances: () => server.GetLocalDeviceInstances(),
        GetDatabaseDiagnostics: () => server.GetDatabaseDiagnostics(),
        Renumber(instance, newInstance) {
            const isDone = server.Renumber(instance, newInstance);
            if (isDone) control.PublishState();
            return isDone;
        },
        Flush() {
            control.Stop();
            return configuration.Flush();
        },
    } satisfies OwnDevice & { ports: NetworkPorts };
}
