import { channels } from '../../src/Platform/Shell/NodeWindowSide';

channels.handle('double', (value: number) => value * 2);
channels.handle('ask', (value: unknown) => channels.invoke('answer', value));
channels.on('echo', payload => channels.send('echoed', payload));
