import { readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DEFAULT_PROFILE_ID, rootsFor } from '#main/base/platform'
import type { ImportCandidate, ImportCheck } from '#shared/library/items'
import { platform } from '#shared/platform'
import { looseJson, parseCodexToml, parseMcpJson } from './configurations.ts'

const MOST_BYTES = 4 * 1024 * 1024

interface ImportSource {
  id: string
  app: string
  path: string
}

function sources(): ImportSource[] {
  const home = homedir()
  const config = platform.isWindows
    ? process.env.APPDATA || join(home, 'AppData', 'Roaming')
    : join(home, platform.isMac ? 'Library/Application Support' : '.config')
  return [
    { id: 'claude-desktop', app: 'Claude Desktop', path: join(config, 'Claude', 'claude_desktop_config.json') },
    { id: 'cursor', app: 'Cursor', path: join(home, '.cursor', 'mcp.json') },
    { id: 'vscode', app: 'VS Code', path: join(config, 'Code', 'User', 'mcp.json') },
    { id: 'vscode-settings', app: 'VS Code (settings.json)', path: join(config, 'Code', 'User', 'settings.json') },
    { id: 'windsurf', app: 'Windsurf', path: join(home, '.codeium', 'windsurf', 'mcp_config.json') },
    { id: 'codex', app: 'Codex', path: join(rootsFor(DEFAULT_PROFILE_ID).codex, 'config.toml') },
    { id: 'gemini', app: 'Gemini CLI', path: join(home, '.gemini', 'settings.json') },
  ]
}

interface Scanned extends ImportCheck {
  /** Candidates by their keys. */
  candidates: Map<string, ImportCandidate>
}

async function scanSource({ id, app, path }: ImportSource): Promise<Scanned | undefined> {
  const failed = (error: string): Scanned => ({ app, found: 0, error, candidates: new Map() })
  let text: string
  try {
    if ((await stat(path)).size > MOST_BYTES) return failed('файл слишком большой')
    text = await readFile(path, 'utf8')
  } catch {
    return undefined // that program isn't here
  }
  try {
    const found = id === 'codex' ? parseCodexToml(text, app) : parseMcpJson(looseJson(text), app)
    return { app, found: found.length, candidates: new Map(found.map((candidate, at) => [`${id}:${at}`, candidate])) }
  } catch {
    return failed('не разобрал файл')
  }
}

/** The servers that other programs on this computer have. */
export async function scanPrograms(): Promise<Scanned[]> {
  const scanned: Scanned[] = []
  for (const source of sources()) {
    const found = await scanSource(source)
    if (found) scanned.push(found)
  }
  return scanned
}
