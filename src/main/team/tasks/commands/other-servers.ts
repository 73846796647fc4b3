import { readdir, readlink } from 'node:fs/promises'
import { runGit, TEXT_GREP } from '#main/base/git'
import { type Connection, connections, descendants, isInside, platform, socketsOf } from '#shared/platform'

/** What a server says that finds its port taken. Tests of a sign-in say the same of an email address. */
export const PORT_TAKEN = /EADDRINUSE|(?<!mail )address already in use|\bport (?:\d+ )?(?:is|was) already in use/i

/** instead of the number of a socket that no program has any more */
const CLOSED = '0'

const portsOfServers = (sockets: readonly Connection[]) =>
  new Set(sockets.filter(({ listens }) => listens).map(({ ports: [own] }) => own))

/** All programs that run in one of the folders. */
async function programsIn(folders: readonly string[]): Promise<number[]> {
  const found: number[] = []
  for (const pid of (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name))) {
    const folder = await readlink(`/proc/${pid}/cwd`).catch(() => '') // that of another user, or gone
    if (folder && folders.some((each) => isInside(each, folder))) found.push(Number(pid))
  }
  return found
}

/** Those of a test that runs in the folder. Some leave that for their own, as Cypress does. */
async function programsOfTest(folder: string): Promise<number[]> {
  const [there, all = []] = await Promise.all([programsIn([folder]), platform.runningProcesses?.()])
  return [...new Set(there.flatMap((pid) => [pid, ...descendants(pid, all)]))]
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
 * the same project. `folders`: the project's, and those with its worktrees, where agents have theirs.
 */
export async function watchServers(folders: readonly string[]) {
  const before = await connections()
  const sockets = before.length > 0 ? await socketsOf(await programsIn(folders)) : new Set()
  const ports = portsOfServers(before.filter(({ inode }) => sockets.has(inode)))
  const lookedAt = new Set<string>()
  /** The ports of such servers that the test has spoken to. */
  const spokenTo = new Set<number>()
  /** the test's, when they were last searched for */
  let programs: number[] = []
  let looking: Promise<void> | undefined

  /**
   * To be called again and again while the test runs in the folder. The user speaks to his servers too, and only of an open
   * connection the system tells whose it is: a test that closes each of its own at once may not be noticed.
   */
  const look = (folder: string) => {
    if (ports.size > 0) looking = lookAtOnce(folder)
    return looking
  }
  const lookAtOnce = async (folder: string) => {
    const isNew = ({ ports: [, port], isLocal, inode }: Connection) =>
      isLocal && ports.has(port) && !spokenTo.has(port) && inode !== CLOSED && !lookedAt.has(inode)
    const now = await connections()
    const clients = now.filter(isNew)
    if (clients.length === 0) return
    for (const { inode } of clients) lookedAt.add(inode)
    // Many a connection is over before all programs are searched.
    const first = await socketsOf(programs)
    programs = await programsOfTest(folder)
    const sockets = new Set([...first, ...(await socketsOf(programs))])
    const ofTest = ({ inode }: Connection) => sockets.has(inode)
    // The user may have ended his server, and the test have its own there now.
    const own = portsOfServers(now.filter(ofTest))
    const spoken = clients.filter(ofTest).map(({ ports: [, port] }) => port)
    for (const port of spoken) if (!own.has(port)) spokenTo.add(port)
  }

  /**
   * To be called with what the test has printed, right after its end. When its own server has found a port taken, closed
   * connections to those of the user count too: for a minute the system still lists them.
   */
  const lookBack = async (output: string) => {
    await looking
    if (ports.size === 0 || !PORT_TAKEN.test(output)) return
    const closed = (await connections()).filter(({ isLocal, inode }) => isLocal && inode === CLOSED)
    for (const port of closed.flatMap((connection) => connection.ports)) if (ports.has(port)) spokenTo.add(port)
  }
  return { look, lookBack, spokenTo }
}

export type WatchedServers = Awaited<ReturnType<typeof watchServers>>
