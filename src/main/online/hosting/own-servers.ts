import { objectOnly, onlyObjects, text } from '#shared/base'
import { readWithBackup, withFileLock, writeJsonAtomic } from '#shared/platform'

/** A machine of the user's own, as all profiles share it. */
export interface OwnServer {
  id: string
  name: string
  host: string
  port: number
  user: string
  addedAt: number
}

const serversOf = (value: unknown): OwnServer[] | null => {
  const listed = objectOnly(value)?.servers
  if (!Array.isArray(listed)) return null
  return onlyObjects(listed).map(({ id, name, host, port, user, addedAt }) => ({
    id: text(id),
    name: text(name),
    host: text(host),
    port: Number(port),
    user: text(user),
    addedAt: Number(addedAt),
  }))
}

/** The list of own servers. Other profiles, in processes of their own, read and write the same file. */
export function createOwnServers(path: string) {
  let known: OwnServer[] = []

  async function read(): Promise<{ servers: OwnServer[]; blocked: boolean }> {
    const { value, blocked } = await readWithBackup(path, serversOf)
    if (value) known = value
    return { servers: known, blocked }
  }

  return {
    list: async () => (await read()).servers,

    /** Puts what `change` makes of the list in its place. */
    change: (change: (servers: OwnServer[]) => OwnServer[]): Promise<void> =>
      withFileLock(path, async () => {
        const { value, blocked } = await readWithBackup(path, serversOf)
        if (blocked) throw new Error(`Список серверов не читается: ${path}. Проверьте доступ к файлу и повторите.`)
        const servers = change(value ?? known)
        await writeJsonAtomic(path, { version: 1, servers })
        known = servers
      }),
  }
}
