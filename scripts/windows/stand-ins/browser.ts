import { connect, Socket } from 'node:net';

// Stands in for a Windows browser. It passes its switches, and what comes and goes over the debugging pipe, to a real
// browser outside.
const commands = new Socket({ fd: 3, readable: true, writable: false });
const answers = new Socket({ fd: 4, readable: false, writable: true });
const relay = connect(Number(process.env.BROWSER_RELAY_PORT), '127.0.0.1');
relay.write(`${JSON.stringify(process.argv.slice(2))}\0`);
commands.pipe(relay).pipe(answers);
relay.on('close', () => process.exit());
