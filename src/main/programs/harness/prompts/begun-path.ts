import { readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { commonDirOf } from '#main/base/git'
import { claudeHome, readForeignObject } from '#main/base/platform'
import { objectOrEmpty, onlyObjects, textOrEmpty, words } from '#shared/base'
import { parseFrontmatter } from '#shared/library/items'
import { isThere } from '#shared/platform'
import type { HarnessId } from '#shared/programs/harness'

/** Where a program runs, and where Claude Code keeps what belongs to its user. */
export interface CommandPlace {
  folder: string
  home?: string
}

/** Behind these the users of Claude Code write more. Others that may have it are likelier the page of a site, as "/export". */
const CLAUDE_COMMANDS = words(`
  add-dir autocompact autofix-pr background batch bg btw cd claude-api code-review color compact dataviz debug deep-research
  design-sync effort fast fewer-permission-prompts fork goal init loop mcp model output-style plan plugin plugin-authoring
  proactive rename review run run-skill-generator schedule security-review simplify statusline tui ultraplan ultrareview
  update-config verify workflow-authoring
`)
const CODEX_COMMANDS = words('btw cd fast goal ide mcp model permissions plan raw rename review side statusline')

const withParents = (folder: string): string[] =>
  dirname(folder) === folder ? [folder] : [folder, ...withParents(dirname(folder))]

/** A skill goes by the name of its folder, and by the one in its file. */
async function hasSkill(folder: string, name: string): Promise<boolean> {
  const slugs = await readdir(folder).catch((): string[] => [])
  if (slugs.includes(name)) return true
  const texts = slugs.map((slug) => readFile(join(folder, slug, 'SKILL.md'), 'utf8').catch(() => ''))
  return (await Promise.all(texts)).some((text) => parseFrontmatter(text).name === name)
}

/** The user or his project has a command, a workflow or a skill of this name, or a plugin has such a skill. */
async function isOwnCommand(name: string, { folder, home = claudeHome() }: CommandPlace): Promise<boolean> {
  // In a worktree it reads those of the main one too, which git may ignore.
  const main = await commonDirOf(folder).then(dirname, () => folder)
  const places = [home, ...[main, ...withParents(folder)].map((parent) => join(parent, '.claude'))]
  // One in a folder below, and a plugin's, is known only as "/folder:name".
  const files = places.flatMap((place) => [
    join(place, 'commands', `${name}.md`),
    join(place, 'workflows', `${name}.js`),
  ])
  if ((await Promise.all(files.map((file) => isThere(file)))).includes(true)) return true
  const installed = await readForeignObject(join(home, 'plugins', 'installed_plugins.json'))
  const plugins = Object.values(objectOrEmpty(installed?.plugins)).flatMap((entries) => onlyObjects(entries))
  const withSkills = [...places, ...plugins.map(({ installPath }) => textOrEmpty(installPath))]
  return (await Promise.all(withSkills.map((place) => hasSkill(join(place, 'skills'), name)))).includes(true)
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
