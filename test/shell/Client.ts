/*
 * Registers the channels that a shell test can use: doubling a number, asking back through
 * 'answer', a call that stays pending, and an echo.
 */
import { channels } from '../../src/Platform/Shell/NodeWindowSide';

channels.handle('double', (value: number) => value * 2);
channels.handle('ask', (value: unknown) => channels.invoke('answer', value));
channels.handle('never', () => new Promise(() => undefined));
channels.on('echo', payload => channels.send('echoed', payload));
