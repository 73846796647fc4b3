import { daemonClient, noExtras, Panes, shellPane } from './test-daemon.ts'

// An application for tests to kill: starts one shell pane in the daemon and tells when it has spoken.

const panes = new Panes()
const client = daemonClient(panes, { daemonScript: process.argv[2]! })
// A busy machine may take longer to start the daemon than an application waits for it.
while (!(await client.connect()));
client.spawn(shellPane('t1', 'echo up; exec sh'), noExtras)
setInterval(() => {
  if (panes.text('t1').includes('up')) console.log('running')
}, 20)
