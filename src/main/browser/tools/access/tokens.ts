import { randomBytes } from 'node:crypto'
import { rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { activeProfileId, instancePath, paneFile, sameToken } from '#main/base/platform'
import type { ToolCaller } from '#main/base/rpc'
import { paneId as asPaneId, textOrEmpty } from '#shared/base'
import { readJsonSync, writeJsonAtomic } from '#shared/platform'

/** What an agent pane proves itself with. It outlives the application, as the pane's program does. */
export interface PaneMcpToken extends ToolCaller {
  token: string
}

/** As a pane's file holds it. Programs read the address anew from there after a restart of the application. */
interface StoredToken extends PaneMcpToken {
  url: string
  profile: string
}

/** Of this profile alone: a copied one has panes with the same ids. */
const folder = () => instancePath('mcp')

export function tokenFilePath(paneId: string): string {
  const path = paneFile(folder(), paneId, '.json')
  if (!path) throw new Error(`недопустимый paneId: ${paneId}`)
  return path
}

function storedToken(value: unknown): StoredToken | null {
  const { paneId, workspaceId, token, url, profile } = value as Record<string, unknown>
  const known = { paneId: asPaneId(paneId), token: textOrEmpty(token), url: textOrEmpty(url) }
  if (!known.paneId || !known.token) return null
  return { ...known, workspaceId: textOrEmpty(workspaceId), profile: textOrEmpty(profile) }
}

/** The access of this profile's agent panes. */
export class PaneTokens {
  private readonly tokens = new Map<string, PaneMcpToken>()

  constructor(private readonly urlFor: (token: string) => string) {}

  /** Takes over the panes whose programs may have outlived the last run; answers how many must be started anew. */
  async restore(): Promise<number> {
    const files = await readdir(folder()).catch(() => [])
    let moved = 0
    for (const paneId of files.flatMap((file) => asPaneId(file.replace(/\.json$/, '')) || [])) {
      const stored = readJsonSync(tokenFilePath(paneId), storedToken)
      if (stored?.paneId !== paneId || stored.profile !== activeProfileId()) continue
      this.tokens.set(paneId, stored)
      if (stored.url === this.urlFor(stored.token)) continue
      moved += 1
      await this.write(stored)
    }
    return moved
  }

  /** The pane's own access. A program that has survived in the pane keeps the one that it knows. */
  async issue(paneId: string, workspaceId: string): Promise<PaneMcpToken> {
    const token = this.tokens.get(paneId)?.token ?? randomBytes(32).toString('hex')
    const access = { paneId, workspaceId, token }
    await this.write(access)
    this.tokens.set(paneId, access)
    return access
  }

  forget(paneId: string): PaneMcpToken | undefined {
    const access = this.tokens.get(paneId)
    this.tokens.delete(paneId)
    rmSync(tokenFilePath(paneId), { force: true })
    return access
  }

  holderOf(token: string): PaneMcpToken | undefined {
    return [...this.tokens.values()].find((access) => sameToken(access.token, token))
  }

  private write({ paneId, workspaceId, token }: PaneMcpToken) {
    const stored: StoredToken = { paneId, workspaceId, token, url: this.urlFor(token), profile: activeProfileId() }
    return writeJsonAtomic(tokenFilePath(paneId), stored, { backup: false })
  }
}
