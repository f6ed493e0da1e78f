import { isRecord } from '../Common/Unknown';

/** The messages of the latest procedure, for a page that is opened while it runs or after it. */
export class ProgressLog {
    private readonly messages: Record<string, unknown>[] = [];

    constructor(
        private readonly idType: 'string' | 'number',
        private readonly maxMessages: number,
    ) {}

    record(message: unknown): void {
        if (!isRecord(message) || typeof message.procedureId !== this.idType) return;
        // a file transfer is followed by the control that started it alone
        if (message.mode === 'download' || message.mode === 'upload') return;
        if (this.messages[0]?.procedureId !== message.procedureId) this.messages.length = 0;
        this.messages.push(message);
        if (this.messages.length > this.maxMessages) this.messages.shift();
    }

    all(): Record<string, unknown>[] {
        return [...this.messages];
    }
}
