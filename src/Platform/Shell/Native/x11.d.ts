/** What the shell uses of the package, which brings no types. */
declare module 'x11' {
    export type ResourceId = number;
    type Answer<Value> = (error: Error | null, value: Value) => void;

    export interface X11Event {
        name: string;
        wid: ResourceId;
        parent: ResourceId;
        x: number;
        y: number;
        width: number;
        height: number;
        overrideRedirect: boolean;
    }

    export interface X11Client {
        readonly atoms: Record<string, number>;
        on(event: 'event', listener: (event: X11Event) => void): this;
        on(event: 'error', listener: (error: Error) => void): this;
        AllocID(): ResourceId;
        InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
        GetProperty(
            remove: 0 | 1,
            window: ResourceId,
            name: number,
            type: number,
            offset: number,
            length: number,
            answer: Answer<{ data: Buffer }>,
        ): void;
        ChangeProperty(mode: 0, window: ResourceId, name: number, type: number, format: 8 | 32, data: number[]): void;
        DeleteProperty(window: ResourceId, name: number): void;
        ChangeWindowAttributes(window: ResourceId, attributes: { eventMask: number }): void;
        CreateWindow(
            window: ResourceId,
            parent: ResourceId,
            x: number,
            y: number,
            width: number,
            height: number,
            borderWidth: number,
            depth: number,
            windowClass: number,
            visual: number,
            attributes: { overrideRedirect: boolean },
        ): void;
        ReparentWindow(window: ResourceId, parent: ResourceId, x: number, y: number): void;
        MapWindow(window: ResourceId): void;
        UnmapWindow(window: ResourceId): void;
        ConfigureWindow(window: ResourceId, changes: { stackMode: number }): void;
        SendEvent(destination: ResourceId, propagate: 0 | 1, eventMask: number, event: object): void;
        SendClientMessage(destination: ResourceId, window: ResourceId, type: number, format: 32, data: number[]): void;
        terminate(): void;
    }

    export interface X11Display {
        client: X11Client;
        screen: { root: ResourceId }[];
        resource_mask: number;
    }

    const x11: {
        createClient(ready: (error: Error | undefined, display: X11Display) => void): X11Client;
        eventMask: Record<'SubstructureNotify' | 'SubstructureRedirect', number>;
    };
    export default x11;
}
