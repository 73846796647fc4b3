import { readdir, readFile, readlink } from 'node:fs/promises'

const LISTENS = '0A'

export interface Connection {
  /** its own port, and that of the other end */
  ports: [number, number]
  /** The other end is on this computer too. */
  isLocal: boolean
  /** A server waits for others here. */
  listens: boolean
  inode: string
}

/** The kernel's own lists. Only Linux has them; elsewhere nothing is noticed. */
export async function connections(): Promise<Connection[]> {
  const lists = ['/proc/net/tcp', '/proc/net/tcp6'].map((path) => readFile(path, 'latin1').catch(() => ''))
  const rows = (await Promise.all(lists)).flatMap((list) => list.split('\n').slice(1))
  return rows.flatMap((row) => {
    const [, local = '', remote = '', state = '', , , , , , inode = ''] = row.trim().split(/ +/)
    if (!inode) return []
    const [[address, own = ''], [other, port = '']] = [local.split(':'), remote.split(':')]
    const ports: Connection['ports'] = [Number.parseInt(own, 16), Number.parseInt(port, 16)]
    return [{ ports, isLocal: address === other, listens: state === LISTENS, inode }]
  })
}

/** On Linux: the inodes of what these programs have open. */
export async function socketsOf(programs: readonly number[]): Promise<Set<string>> {
  const sockets = programs.map(async (pid) => {
    const files = await readdir(`/proc/${pid}/fd`).catch(() => [])
    const targets = files.map((name) => readlink(`/proc/${pid}/fd/${name}`).catch(() => ''))
    return (await Promise.all(targets)).flatMap((target) => /^socket:\[(\d+)\]$/.exec(target)?.[1] ?? [])
  })
  return new Set((await Promise.all(sockets)).flat())
}
