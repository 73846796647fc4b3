import { constants } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { Worker } from 'node:worker_threads'
import { isThere } from './is-there.ts'

/** People's accounts begin here. Below are root and the system's own: `sudo apt` downloads as the user `_apt`. */
const FIRST_PERSON = 1000

type Answer = [connection: string, rest: string]

/**
 * Finds the rows of connections in the kernel's lists. With thousands of them that takes many milliseconds, so it runs
 * in a thread, which gets this text and nothing else of the file.
 */
function searchRows(fs: typeof import('node:fs'), threads: typeof import('node:worker_threads')) {
  const port = threads.parentPort!
  const lists = [
    { path: '/proc/net/tcp', prefix: '' },
    // Some programs open every connection as one of IPv6.
    { path: '/proc/net/tcp6', prefix: '0000000000000000FFFF0000' },
  ].filter(({ path }) => fs.existsSync(path))
  const buffer = Buffer.alloc(16_384)

  port.on('message', (first: string) => {
    let open = [first]
    // One reading of the tables serves all questions that came before it.
    for (let next = threads.receiveMessageOnPort(port); next; next = threads.receiveMessageOnPort(port)) {
      open.push(next.message)
    }
    // Twice: the kernel may pass over a row while connections beside it end.
    for (const { path, prefix } of [...lists, ...lists]) {
      if (open.length === 0) return
      const file = fs.openSync(path, 'r')
      // Each piece consists of whole rows.
      for (let size = 1; size > 0 && open.length > 0; ) {
        size = fs.readSync(file, buffer, 0, buffer.length, null)
        const rows = buffer.toString('latin1', 0, size)
        open = open.filter((connection) => {
          const ends = ` ${connection.replace(/\S+/g, `${prefix}$&`)} `
          const at = rows.indexOf(ends)
          if (at >= 0) port.postMessage([connection, rows.slice(at + ends.length, rows.indexOf('\n', at))])
          return at < 0
        })
      }
      fs.closeSync(file)
    }
    for (const connection of open) port.postMessage([connection, ''])
  })
}

let searcher: Worker | undefined
const waiting = new Map<string, (rest: string) => void>()

function startSearcher(): Worker {
  const worker = new Worker(`(${searchRows})(require('node:fs'), require('node:worker_threads'))`, { eval: true })
  worker.unref()
  worker.on('message', ([connection, rest]: Answer) => {
    waiting.get(connection)?.(rest)
    waiting.delete(connection)
  })
  worker.on('error', (error) => console.error('[platform] owners of connections:', error))
  worker.once('exit', () => {
    searcher = undefined
    for (const answer of waiting.values()) answer('')
    waiting.clear()
  })
  return worker
}

function endOf(address = '', port = 0): string {
  const bytes = Buffer.from(address.split('.').map(Number)).reverse()
  return `${bytes.toString('hex')}:${port.toString(16).padStart(4, '0')}`.toUpperCase()
}

/** Only Linux has the lists, and a sandbox may hide them. */
const kernelTells = async (): Promise<boolean> =>
  process.platform === 'linux' && isThere('/proc/net/tcp', constants.R_OK)

async function ask({ remoteAddress, remotePort, localAddress, localPort }: Socket): Promise<boolean> {
  if (!remoteAddress) return false // gone already
  if (!(await kernelTells())) return true
  // The client's end first: ours has a row too.
  const connection = `${endOf(remoteAddress, remotePort)} ${endOf(localAddress, localPort)}`
  const rest = await new Promise<string>((resolve) => {
    waiting.set(connection, resolve)
    searcher ??= startSearcher()
    searcher.postMessage(connection)
  })
  const [, , , , uid = '', , inode = '0'] = rest.split(/ +/)
  // A socket that its program has closed counts as root's.
  return inode !== '0' && (Number(uid) < FIRST_PERSON || Number(uid) === process.getuid?.())
}

const answers = new WeakMap<Socket, Promise<boolean>>()

/**
 * Whether the program at the other end of a connection to 127.0.0.1 runs as this user, and not as another person with
 * an account on the machine. Where the kernel does not tell, everybody counts as this user.
 */
export function isOwnClient(client: Socket): Promise<boolean> {
  const answer = answers.get(client) ?? ask(client)
  answers.set(client, answer)
  return answer
}
