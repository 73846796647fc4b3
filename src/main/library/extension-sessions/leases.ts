import { join } from 'node:path'
import { sameToken } from '#main/base/platform'
import { objectOrEmpty, onlyTexts, textOnly, textOrEmpty, wholeNumber } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'

/** What one agent session has from extensions. */
export interface Lease {
  extensions: string[]
  /** The folder that the session works for. */
  root: string
  /** The session's access to the tools of extensions. */
  token?: string
  /** The network provider whose tunnel it uses, and where that listens. */
  tunnel?: { provider: string; port: number }
}

interface LeaseFile {
  /** Where the tool server listened last: programs that outlive the application look for it there. */
  port: number
  sessions: Record<string, Lease>
}

function leaseIn(value: unknown): Lease {
  const { extensions, root, token, tunnel } = objectOrEmpty(value)
  const { provider, port } = objectOrEmpty(tunnel)
  return {
    extensions: onlyTexts(extensions),
    root: textOrEmpty(root),
    token: textOnly(token),
    tunnel: tunnel ? { provider: textOrEmpty(provider), port: wholeNumber(port) } : undefined,
  }
}

function normalize(stored: unknown): LeaseFile {
  const { port, sessions } = objectOrEmpty(stored)
  const entries = Object.entries(objectOrEmpty(sessions)).map(([key, lease]) => [key, leaseIn(lease)])
  return { port: wholeNumber(port), sessions: Object.fromEntries(entries) }
}

/** The leases of running sessions. They are kept on disk, because the programs of panes outlive the application. */
export class Leases {
  private readonly file
  private readonly leases = new Map<string, Lease>()
  private loading: Promise<void> | undefined
  port = 0

  constructor(
    folder: string,
    private readonly isAlive: (session: string) => boolean,
  ) {
    const fallback = (): LeaseFile => ({ port: 0, sessions: {} })
    this.file = atomicJsonFile(join(folder, 'leases.json'), { fallback, normalize, backup: false })
  }

  /** Takes over the sessions that have outlived the last run. Wait for it before anything else. */
  loaded(): Promise<void> {
    this.loading ??= this.file.load().then(({ port, sessions }) => {
      this.port = port
      for (const [session, lease] of Object.entries(sessions)) {
        if (this.isAlive(session)) this.leases.set(session, lease)
      }
    })
    return this.loading
  }

  of(session: string): Lease | undefined {
    return this.leases.get(session)
  }

  /** Where the tunnels of the sessions listen. */
  ports = (): number[] => [...this.leases.values()].flatMap(({ tunnel }) => tunnel?.port ?? [])

  entries(): [session: string, lease: Lease][] {
    return [...this.leases]
  }

  holderOf(token: string): Lease | undefined {
    return [...this.leases.values()].find((lease) => lease.token && sameToken(lease.token, token))
  }

  /** The program needs the tools no more. */
  forgetToken(token: string): void {
    const lease = this.holderOf(token)
    if (lease) lease.token = undefined
    this.saveSoon()
  }

  /** A full disk keeps no program from starting: only a crash would lose what it has. */
  async set(session: string, lease: Lease): Promise<void> {
    this.leases.set(session, lease)
    await this.save().catch((error) => console.error('[extension-sessions]', error))
  }

  /** Answers what the session had. */
  remove(session: string): Lease | undefined {
    const lease = this.leases.get(session)
    if (!this.leases.delete(session)) return undefined
    this.saveSoon()
    return lease
  }

  /** Everything has been written. */
  settled = (): Promise<void> => this.file.flush()

  private saveSoon() {
    this.save().catch((error) => console.error('[extension-sessions]', error))
  }

  private save(): Promise<void> {
    return this.file.write({ port: this.port, sessions: Object.fromEntries(this.leases) })
  }
}
