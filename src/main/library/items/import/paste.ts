// Whatever a user may have copied: a configuration, a command line, a link.
import type { ImportCandidate } from '#shared/library/items'
import { parseCommandLine } from './command-lines.ts'
import { looseJson, parseCodexToml, parseMcpJson } from './configurations.ts'
import { linksIn, siteName } from './links.ts'
import { dedupe } from './names.ts'

const MAX_INPUT = 200_000
/** Begins and ends a block of code in what a chat answered. */
const FENCE = /^[ \t]*```.*$/m

export interface Pasted {
  candidates: ImportCandidate[]
  /** For the user: what could not be read. */
  notes: string[]
}

/** The JSON in a text, which may also be a single entry that was copied out of its map, or name its file in a comment above. */
function jsonIn(text: string): { value: unknown } | undefined {
  if (!/^(?:\/\/.*\n\s*)*(?:[{[]|"[^"]*"\s*:\s*\{)/.test(text)) return undefined
  for (const attempt of [text, `{${text}}`]) {
    try {
      return { value: looseJson(attempt) }
    } catch {} // the next reading
  }
}

function parseLines(text: string): Pasted {
  const candidates: ImportCandidate[] = []
  const notes: string[] = []
  // A long command goes on after a backslash at the end of its line.
  for (const each of text.replace(/\s\\\r?\n/g, ' ').split(/\r?\n/)) {
    // People copy the prompt along with the command.
    const line = each.trim().replace(/^[$>]\s*/, '')
    if (!line || line.startsWith('#')) continue
    const found = parseCommandLine(line)
    if (found === null) candidates.push(...linksIn(line))
    else if (typeof found === 'string') notes.push(found)
    else if (found) candidates.push(found)
  }
  if (candidates.length === 0 && notes.length === 0) {
    const site = siteName() && `, адрес ${siteName()}/skills/…`
    notes.push(
      `Не узнал формат. Подходят: ссылка GitHub, npx skills add, claude/codex mcp add, JSON с mcpServers, блок [mcp_servers.…]${site}`,
    )
  }
  return { candidates: dedupe(candidates), notes }
}

export function parseImport(input: string): Pasted {
  const text = input.slice(0, MAX_INPUT).trim()
  if (!text) return { candidates: [], notes: [] }
  const pieces = text.split(FENCE).flatMap((piece) => piece.trim() || [])
  const found = pieces.flatMap((piece) => jsonIn(piece) ?? [])
  const servers = dedupe(found.flatMap(({ value }) => parseMcpJson(value)))
  if (servers.length > 0) return { candidates: servers, notes: [] }
  if (found.length > 0 && found.length === pieces.length) {
    const nothing = 'В JSON не нашлось MCP-серверов (ожидаются mcpServers, servers или command/url)'
    return { candidates: [], notes: [nothing] }
  }
  if (/\[\s*mcp_servers\./.test(text)) {
    return { candidates: dedupe(pieces.flatMap((piece) => parseCodexToml(piece))), notes: [] }
  }
  return parseLines(text)
}
