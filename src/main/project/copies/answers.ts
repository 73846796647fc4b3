// What the user has decided in Claude Code for a project holds in its copies too: which servers may run there, and which plugins
// it has. All else that he allows holds where he looks on.
import { join } from 'node:path'
import { parseJsonObject, readForeignObject, reviseForeignText } from '#main/base/platform'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'

/** Its file for this machine alone. */
export const ANSWERS = '.claude/settings.local.json'
const SETTINGS = '.claude/settings.json'
const ABOUT_SERVERS = ['enabledMcpjsonServers', 'disabledMcpjsonServers', 'enableAllProjectMcpServers']
const PLUGINS = 'enabledPlugins'

/** A part of that file, which the copy's agent changes too. */
interface Answers {
  /** the project's for the copy, as a text to compare; empty for none */
  content: string
  /** those that stand in a file */
  read(file: string): Promise<string>
  write(file: string): Promise<unknown>
}

const settingsIn = async (file: string) => objectOrEmpty(await readForeignObject(file))

const textOf = (settings: object) => (Object.keys(settings).length > 0 ? JSON.stringify(settings) : '')

function answers(names: readonly string[], content: string): Answers {
  return {
    content,
    read: (file) => answersIn(file, names),
    write: (file) =>
      reviseForeignText(file, (text) => {
        const own = Object.entries(text.trim() ? parseJsonObject(text) : {}).filter(([name]) => !names.includes(name))
        return `${JSON.stringify({ ...Object.fromEntries(own), ...objectOrEmpty(parsedOrNothing(content)) }, null, 2)}\n`
      }),
  }
}

async function answersIn(file: string, names: readonly string[]): Promise<string> {
  const settings = await settingsIn(file)
  return textOf(Object.fromEntries(names.filter((name) => name in settings).map((name) => [name, settings[name]])))
}

/** As far as the copy's own settings don't say the same. */
async function pluginsFor(project: string, copy: string): Promise<string> {
  const files = [join(project, SETTINGS), join(project, ANSWERS), join(copy, SETTINGS)]
  const [shared, own, there] = await Promise.all(
    files.map(async (file) => objectOrEmpty((await settingsIn(file))[PLUGINS])),
  )
  const lacking = Object.entries({ ...shared, ...own }).filter(([name, isOn]) => there?.[name] !== isOn)
  return lacking.length > 0 ? textOf({ [PLUGINS]: Object.fromEntries(lacking) }) : ''
}

/** What is said about servers in the copy keeps no plugin from it. */
export const answersFor = async (project: string, copy: string) => ({
  servers: answers(ABOUT_SERVERS, await answersIn(join(project, ANSWERS), ABOUT_SERVERS)),
  plugins: answers([PLUGINS], await pluginsFor(project, copy)),
})
