// Servers and skills in the command lines that instructions on the web tell people to run.
import { homedir } from 'node:os'
import type { ImportCandidate, ImportServer, OauthClient } from '#shared/library/items'
import { looseJson, normServer } from './configurations.ts'
import { parseGitHubUrl } from './links.ts'
import { serverCandidate } from './names.ts'
import { shellSplit } from './shell-words.ts'

/** What a line came to; a text is a note for the user. */
export type Found = ImportCandidate | string | undefined

const LAUNCHERS = new Set(['npx', 'uvx', 'docker', 'node', 'python', 'python3', 'uv'])
const INSTALLERS = new Set(['npx', 'bunx', 'pnpm', 'pnpx'])
const MOST_QUOTED = 80

const programOf = (word = ''): string =>
  word
    .replace(/\.(?:cmd|exe)$/i, '')
    .split(/[\\/]/)
    .at(-1)!
    .toLowerCase()

/** The options of both programs that say something about the server, by what they set. */
const OPTIONS: Readonly<
  Record<string, 'env' | 'header' | 'transport' | 'url' | 'bearer' | 'client' | 'port' | 'nothing'>
> = {
  '-e': 'env',
  '--env': 'env',
  '-H': 'header',
  '--header': 'header',
  '-t': 'transport',
  '--transport': 'transport',
  '--url': 'url',
  '--bearer-token-env-var': 'bearer',
  '--client-id': 'client',
  '--callback-port': 'port',
  '-s': 'nothing',
  '--scope': 'nothing',
}

function readOptions(words: readonly string[]) {
  const given = { env: {} as Record<string, string>, headers: {} as Record<string, string>, transport: '', url: '' }
  const oauth: OauthClient = {}
  const positional: string[] = []
  const set = (entries: Record<string, string>, text: string, separator: string) => {
    const at = text.indexOf(separator)
    if (at > 0) entries[text.slice(0, at).trim()] = separator === ':' ? text.slice(at + 1).trim() : text.slice(at + 1)
  }
  for (let at = 0; at < words.length; at++) {
    const word = words[at]!
    const [, name = word, attached] = /^(--[^=]+)=(.*)$/s.exec(word) ?? []
    const option = Object.hasOwn(OPTIONS, name) ? OPTIONS[name] : undefined
    if (!option) {
      if (!word.startsWith('-')) positional.push(word)
      continue
    }
    const value = attached ?? words[++at] ?? ''
    // Of these Claude Code takes several after one option.
    if (option === 'env') {
      set(given.env, value, '=')
      while (/^\w+=/.test(words[at + 1] ?? '')) set(given.env, words[++at]!, '=')
    }
    if (option === 'header') {
      set(given.headers, value, ':')
      while (/^[\w-]+:\s/.test(words[at + 1] ?? '')) set(given.headers, words[++at]!, ':')
    }
    if (option === 'bearer') given.headers.Authorization = `Bearer \${${value}}`
    if (option === 'client') oauth.clientId = value
    if (option === 'port') oauth.callbackPort = Number(value)
    if (option === 'transport' || option === 'url') given[option] = value
  }
  return { ...given, oauth, positional }
}

const filled = <T extends object>(map: T) => (Object.keys(map).length > 0 ? map : undefined)

/** `claude mcp add …` and `codex mcp add …`. */
function parseMcpAddCommand(words: readonly string[], from: string): ImportCandidate | undefined {
  const add = words.findIndex((word, at) => word === 'add' && words[at - 1] === 'mcp')
  if (add < 0) return undefined
  const rest = words.slice(add + 1)
  const end = rest.indexOf('--')
  const { positional, env, headers, oauth, transport, url } = readOptions(end < 0 ? rest : rest.slice(0, end))
  const [name, ...others] = positional
  if (!name) return undefined
  const address = url || others[0] || ''
  let server: ImportServer
  if (/^https?:\/\//i.test(address)) {
    const type = transport === 'sse' ? 'sse' : 'http'
    server = { type, url: address, ...(filled(headers) && { headers }), ...(filled(oauth) && { oauth }) }
  } else {
    const [command, ...args] = end < 0 ? others : rest.slice(end + 1)
    if (!command) return undefined
    server = { command, args, ...(filled(env) && { env }) }
  }
  return serverCandidate(server, from, name)
}

function mcpLine(words: readonly string[], line: string): Found {
  const [, , subcommand, name, json] = words
  if (subcommand !== 'add-json' || !name || json === undefined) {
    const from = `${programOf(words[0])} mcp add`
    return parseMcpAddCommand(words, from) ?? `Не разобрал команду: ${line.slice(0, MOST_QUOTED)}`
  }
  try {
    const server = normServer(looseJson(json))
    return server && serverCandidate(server, 'claude mcp add-json', name)
  } catch {
    return 'Не разобрал JSON в claude mcp add-json'
  }
}

function skillLine(words: readonly string[]): Found {
  const source = words[words.indexOf('add') + 1] ?? ''
  const found = parseGitHubUrl(source.includes('github.com') ? source : `github.com/${source}`)
  if (!found) return 'Не разобрал источник в npx skills add'
  const flag = words.findIndex((word, at) => at > 0 && (word === '--skill' || word === '-s'))
  const skill = flag > 0 ? words[flag + 1] : undefined
  return { ...found, from: 'npx skills add', ...(skill && { skill }) }
}

/**
 * Puts in what the user's shell would have. Claude Code knows his other variables as `${NAME}`; in which folder he would have been
 * nobody knows. What looks like a variable amid a word is rather a password that he has put in here.
 */
function asByShell(text: string, beginsWord: boolean): string {
  const atHome = beginsWord ? text.replace(/^(\w+=)?~(?=\/|$)/, (_, name = '') => name + homedir()) : text
  return atHome
    .replace(/(?<!\\)\$(?:HOME\b|\{HOME\})/g, () => homedir())
    .replace(/(?<![^\s=:/@,."'])\$(?!PWD\b)([A-Z][A-Z\d_]+)\b/g, (_, name) => `\${${name}}`)
}

/** Null for a line that is no such command. */
export function parseCommandLine(line: string): Found | null {
  const words = shellSplit(line, asByShell)
  const program = programOf(words[0])
  if ((program === 'claude' || program === 'codex') && words[1] === 'mcp') return mcpLine(words, line)
  if (INSTALLERS.has(program) && words.includes('skills') && words.includes('add')) return skillLine(words)
  const [command, ...args] = words
  if (!command || !LAUNCHERS.has(program) || args.length === 0) return null
  return serverCandidate({ command, args }, 'команда запуска')
}
