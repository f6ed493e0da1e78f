const channels = window.shellChannels;
delete window.shellChannels;
window.channels = channels; // for the tests to look at; a program's bridge keeps it to itself
channels.handle('title', () => document.title);
channels.handle('never', () => new Promise(() => undefined));

// the same as the client process
channels.handle('double', value => value * 2);
channels.handle('ask', value => channels.invoke('answer', value));
channels.on('echo', payload => channels.send('echoed', payload));
