import { readdir, readFile, readlink } from 'node:fs/promises'
import { runGit, TEXT_GREP } from '#main/base/git'
import { isInside } from '#shared/platform'

const LISTENS = '0A'
const IS_OPEN = '01'
/** The other end has closed it. Browsers keep theirs like that until they need another one. */
const IS_LEFT = '08'

interface Connection {
  /** both ends, which tell it from all others */
  id: string
  ports: number[]
  state: string
  inode: string
}

/** The kernel's own lists. Only Linux has them; elsewhere nothing is noticed. */
async function connections(): Promise<Connection[]> {
  const lists = ['/proc/net/tcp', '/proc/net/tcp6'].map((path) => readFile(path, 'latin1').catch(() => ''))
  const rows = (await Promise.all(lists)).flatMap((list) => list.split('\n').slice(1))
  return rows.flatMap((row) => {
    const [, local = '', remote = '', state = '', , , , , , inode = ''] = row.trim().split(/ +/)
    if (!inode) return []
    const ports = [local, remote].map((end) => Number.parseInt(end.slice(end.indexOf(':') + 1), 16))
    return [{ id: `${local} ${remote}`, ports, state, inode }]
  })
}

/** The sockets of all programs that run in one of the folders. */
async function socketsOf(folders: readonly string[]): Promise<Set<string>> {
  const sockets = new Set<string>()
  for (const pid of (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name))) {
    const folder = await readlink(`/proc/${pid}/cwd`).catch(() => '') // that of another user, or gone
    if (!folder || !folders.some((each) => isInside(each, folder))) continue
    for (const name of await readdir(`/proc/${pid}/fd`).catch(() => [])) {
      const target = await readlink(`/proc/${pid}/fd/${name}`).catch(() => '')
      if (target.startsWith('socket:[')) sockets.add(target.slice('socket:['.length, -1))
    }
  }
  return sockets
}

/** Tests name the port that they speak to. On others there may be tools, whose clients speak to them all the time. */
export async function portsNamedIn(
  checkout: string,
  commands: readonly string[],
  ports: readonly number[],
): Promise<number[]> {
  const named: number[] = []
  for (const port of ports) {
    const isNamed = commands.some((command) => command.includes(`${port}`))
    const search = [...TEXT_GREP, '-q', '-w', '-F', '-e', `${port}`]
    if (isNamed || (await runGit(checkout, search).catch(() => undefined)) !== undefined) named.push(port)
  }
  return named
}

/**
 * A test that starts a server on a fixed port may get its answers from one that runs there already, such as the user's own of
 * the same project. Called after the test, `spokenTo` names the ports of such servers that somebody has spoken to meanwhile.
 * `copies`: the folder with the worktrees, where tests run.
 */
export async function watchServers(project: string, copies: string) {
  const before = await connections()
  const known = new Set(before.map(({ id }) => id))
  const sockets = before.length > 0 ? await socketsOf([project, copies]) : new Set()
  const servers = before.filter(({ state, inode }) => state === LISTENS && sockets.has(inode))
  const ports = new Set(servers.map((server) => server.ports[0] ?? 0))
  const clientsOfUser = new Set<number>()
  /** The page in the user's browser keeps its connection all the time. */
  const lookedAt = new Set(known)

  /**
   * To be called every few seconds during the test. A desktop application that shows the page is ended and started anew whenever
   * the user saves its code: the connections that it leaves are then like those of a test, and nobody knows any more whose they
   * were.
   */
  const look = async () => {
    if (ports.size === 0) return
    const isNew = ({ id, ports: [, other = 0], state }: Connection) =>
      state === IS_OPEN && ports.has(other) && !lookedAt.has(id)
    const clients = (await connections()).filter(isNew)
    const ofUser = clients.length > 0 ? await socketsOf([project]) : new Set()
    for (const { id, ports, inode } of clients) {
      lookedAt.add(id)
      if (ofUser.has(inode)) clientsOfUser.add(ports[0] ?? 0)
    }
  }

  const spokenTo = async () => {
    if (ports.size === 0) return []
    // Those of the test have ended with it. By others the user's page hears of new code, and fetches it, in his own browser.
    const now = await connections()
    const isOfTest = ({ id, ports, state }: Connection) =>
      !known.has(id) && ![IS_OPEN, IS_LEFT].includes(state) && !ports.some((port) => clientsOfUser.has(port))
    const fresh = now.filter(isOfTest)
    return [...ports].filter((port) => {
      const hasPage = now.some(({ ports: [own], state }) => own === port && state === IS_OPEN)
      // The server closes those of a page when they rest. A closed one stays with whoever closes it first, which for a test is
      // mostly its own end.
      return fresh.some(({ ports: [own, other] }) => other === port || (own === port && !hasPage))
    })
  }
  return { look, spokenTo }
}
