import { isRecord } from '../Common/Unknown';

/** The messages of the latest procedure, for a page that is opened while it runs or after it. */
export class ProgressLog<Message> {
    private readonly messages: Message[] = [];
    private procedureId: unknown;

    constructor(
        private readonly idType: 'string' | 'number',
        private readonly maxMessages: number,
    ) {}

    record(message: unknown): void {
        if (!isRecord(message) || typeof message.procedureId !== this.idType) return;
        // a file transfer is followed by the control that started it alone
        if (message.mode === 'download' || message.mode === 'upload') return;
        if (this.procedureId !== message.procedureId) this.messages.length = 0;
        this.procedureId = message.procedureId;
        this.messages.push(message as Message);
        if (this.messages.length > this.maxMessages) this.messages.shift();
    }

    all(): Message[] {
        return [...this.messages];
    }
}
