const channels = window.shellChannels;
delete window.shellChannels;
window.greeting = channels.invokeSync('greeting');
channels.handle('title', () => document.title);
channels.send('ready', document.title);
channels.handle('never', () => new Promise(() => undefined));
