// Checks the types three times: everything together with the tests, the Node programs without the DOM, and the pages
// without Node.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { root } from './setup.mjs'

/** Node code imports these files only to send their functions into a page, so they are judged with the pages. */
const IN_PAGE = /^\S+\.in-page\.ts\(/

async function faultsIn(config, counts = () => true) {
  const options = { cwd: root, stdio: ['ignore', 'pipe', 'inherit'], shell: process.platform === 'win32' }
  const tsc = spawn('npx', ['tsc', '-p', config, '--pretty', 'false'], options)
  const [output, [code]] = await Promise.all([tsc.stdout.toArray(), once(tsc, 'close')])
  // The further lines of a fault are indented.
  const faults = Buffer.concat(output)
    .toString()
    .split(/\n(?! )/)
    .filter(Boolean)
  if (code !== 0 && faults.length === 0) return [`${config}: tsc ended with code ${code}`]
  return faults.filter(counts).map((fault) => `${config}: ${fault}`)
}

const faults = await Promise.all([
  faultsIn('tsconfig.json'),
  faultsIn('tsconfig.node.json', (fault) => !IN_PAGE.test(fault)),
  faultsIn('tsconfig.pages.json'),
]).then((lists) => lists.flat())
for (const fault of faults) console.error(fault)
if (faults.length > 0) process.exit(1)
