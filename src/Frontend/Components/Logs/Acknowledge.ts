import { emitter } from '../../Common/EventBus';

/** The commands window takes the place of the open dialog. Nothing is sent, and nothing marked, before the user says so there. */
export function OpenAcknowledgeAlarm(path: string, parameterOverrides: Record<string, unknown>): void {
    emitter.emit('commands:open', { path, commandName: 'SendAcknowledgeAlarm', parameterOverrides });
}
