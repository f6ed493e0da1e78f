import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';

// Loaded into every process of the program: the one that would show a native dialog asks the test instead.
if (process.argv[1]?.endsWith('NativeHost.js')) {
    const request = process.send ? (await once(process, 'message'))[0] : JSON.parse(readFileSync(0, 'utf8'));
    const test = connect(process.env.DIALOG_SOCKET);
    test.write(JSON.stringify(request));
    let answer = '';
    for await (const chunk of test) answer += chunk;
    if (answer !== '')
        await new Promise(sent => (process.send ? process.send(JSON.parse(answer), sent) : process.stdout.write(answer, sent)));
    process.exit(0);
}
