import { LoadBACnetEnumerations } from '../Common/Host/BACnetEnumerations';
import { ListAdapters } from '../Common/Host/GetAdapters';
import { MonitorListSettings } from '../Common/Host/MonitorListSettings';
import { LoadPropertyOrdering } from '../Common/Host/PropertyOrdering';
import { SerialPortService } from '../Common/Host/SerialPortService';
import type { Settings } from '../Common/Host/Settings';
import { MergeMonitorList, OnlyTexts, type MovedKeys } from '../Common/Records/MonitorList';
import { MergeSettings } from '../Common/Settings';
import { isRecord } from '../Common/Unknown';
import type { DesktopShell } from '../Platform/Shell';
import { CreateBacnetScServices, FilesOfSettings } from './BacnetScFiles';
import { PageServiceChannel, type PageServiceName, type PageServices } from './Contracts';
import { TestSequenceFile } from './TestSequenceFile';
import { CreateAcceptChosen, CreateAcceptNamed, CreateAcceptPath, CreateFileServices, IsChosen, type FilePlaces } from './Files';

/** The services as the main process sees them: what a page sends can be anything. */
type Handlers = { [Name in PageServiceName]: (sent: unknown) => ReturnType<PageServices[Name]> };

export function RegisterPageServices(
    shell: Pick<DesktopShell, 'handle'>,
    store: Settings,
    places: FilePlaces,
    /** Hears what has been taken off the monitor list, and which of that stands there by another key. */
    noteUnwatched: (networkKeys: readonly string[], moved: MovedKeys) => void = () => undefined,
): void {
    const accepted = CreateAcceptPath(places);
    store.load(); // before the client window can write the defaults over an empty file
    const testSequences = new TestSequenceFile();
    testSequences.TakeFrom(store);
    /**
     * Credentials that may lie anywhere: those that the settings named at the start, and those of configurations that the user
     * chose. A page can write settings and configurations too, which is no reason to read what they name.
     */
    const named = new Set(FilesOfSettings(store.settings.network?.BACnetSC));
    const acceptedNamed = CreateAcceptNamed(accepted, path => named.has(path));
    const monitorList = new MonitorListSettings();
    /** An object that is missing because the file was lost or exchanged hasn't been taken off. */
    let watched: readonly string[] = [];
    const handlers: Handlers = {
        Start: () => ({
            logLevel: process.env.LOG_LEVEL,
            isDev: process.env.IS_DEV,
            platform: { name: process.platform, architecture: process.arch },
            enumerations: LoadBACnetEnumerations(),
            propertyOrdering: LoadPropertyOrdering(),
        }),
        LoadSettings: () => ({ ok: store.load(), settings: store.settings, problem: store.ExplainLoss() }),
        SaveSettings(sent) {
            if (!isRecord(sent) || !isRecord(sent.network)) return false;
            store.settings = MergeSettings(sent);
            return store.save();
        },
        LoadTestSequences: testSequences.Load,
        SaveTestSequences: testSequences.Save,
        LoadMonitorList() {
            const loaded = monitorList.Load();
            watched = loaded.settings.monitoredNetworkKeys;
            return loaded;
        },
        SaveMonitorList(sent) {
            if (!isRecord(sent) || !Array.isArray(sent.monitoredNetworkKeys)) return false;
            const list = MergeMonitorList(sent);
            const kept = new Set(list.monitoredNetworkKeys);
            const moved = isRecord(sent.moved) ? OnlyTexts(sent.moved) : {};
            noteUnwatched(
                watched.filter(key => !kept.has(key)),
                moved,
            );
            watched = list.monitoredNetworkKeys;
            return monitorList.Save(list);
        },
        ListAdapters: () => ListAdapters(),
        ListSerialPorts: () => new SerialPortService().listPorts(),
        ...CreateFileServices(accepted, acceptedNamed),
        ...CreateBacnetScServices({
            accepted,
            acceptedNamed,
            acceptedChosen: CreateAcceptChosen(places),
            noteNamed(configuration, files) {
                if (!named.has(configuration) && !IsChosen(places, configuration)) return;
                for (const file of files) named.add(file);
            },
            settings: () => store.settings.network?.BACnetSC,
        }),
    };
    for (const [name, handler] of Object.entries(handlers))
        shell.handle(PageServiceChannel(name as PageServiceName), (_, sent) => handler(sent));
}
