import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { claudeHome } from '#main/base/platform'
import { words } from '#shared/base'
import type { HarnessId } from '#shared/programs/harness'

/** Where a program runs, and where Claude Code keeps what belongs to its user. */
export interface CommandPlace {
  folder: string
  home?: string
}

/** Behind these the users of Claude Code write more. Others that may have it are likelier the page of a site, as "/export". */
const CLAUDE_COMMANDS = words(`
  add-dir autocompact autofix-pr background batch bg btw claude-api code-review compact dataviz debug deep-research effort
  fast fewer-permission-prompts fork goal init loop mcp model output-style plan plugin plugin-authoring rename review run
  run-skill-generator schedule security-review simplify ultraplan ultrareview update-config verify workflow-authoring
`)
const CODEX_COMMANDS = words('btw fast goal ide mcp model permissions plan raw rename review side')

const withParents = (folder: string): string[] =>
  dirname(folder) === folder ? [folder] : [folder, ...withParents(dirname(folder))]

/** The user, his project or a plugin has a command or a skill of this name. */
async function isOwnCommand(name: string, { folder, home = claudeHome() }: CommandPlace): Promise<boolean> {
  const places = [home, ...withParents(folder).map((parent) => join(parent, '.claude'))]
  const folders = [
    join(home, 'plugins', 'cache'),
    ...places.flatMap((place) => [join(place, 'commands'), join(place, 'skills')]),
  ]
  const isNamed = (path: string) => {
    const [last, ...above] = path.split(/[\\/]/).toReversed()
    return last === name ? above[0] === 'skills' : last === `${name}.md` && above.includes('commands')
  }
  const found = folders.map(async (place) => {
    const files = await readdir(place, { recursive: true }).catch(() => [])
    return files.some((file) => isNamed(join(place, file)))
  })
  return (await Promise.all(found)).includes(true)
}

/** Whether the program has a command of this name that more words may follow. The programs not named here take others for text. */
const TAKES_WORDS: Partial<Record<HarnessId, (name: string, place: CommandPlace) => boolean | Promise<boolean>>> = {
  // Plugins and MCP servers have commands such as "/plugin:name" and "/mcp__server__name".
  claude: (name, place) => CLAUDE_COMMANDS.includes(name) || /:|^mcp__/.test(name) || isOwnCommand(name, place),
  codex: (name) => CODEX_COMMANDS.includes(name),
}

/**
 * A task such as "/logout отдаёт 500" begins with a page of the user's site. Its program would run a command of that name, or
 * know none and drop the task, unless the page stands in backticks.
 */
export async function withPathQuoted(
  text: string,
  harness: HarnessId | undefined,
  place: () => Promise<CommandPlace>,
): Promise<string> {
  const [, name, mark] = /^\s*\/([^\s/]+?)([.,:;!?]*)\s+\S/.exec(text) ?? []
  const takesWords = harness && TAKES_WORDS[harness]
  if (!name || !takesWords || (!mark && (await takesWords(name, await place())))) return text
  return text.replace(`/${name}`, (path) => `\`${path}\``)
}
