// Claude Code asks for trust in every folder that is new to it. A copy gets the answers given for its main folder.
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { claudeConfigJson, readForeignObject, reviseForeignText } from '#main/base/platform'
import { answeredTop, isTrusted, trustFolder } from '#main/base/trust'
import { objectOnly, objectOrEmpty, parsedOrNothing } from '#shared/base'
import { requireDisk } from '#shared/platform'
import { type PaneCopy, projectOf } from './pane-copy.ts'

const TRUST_FIELDS = [
  'allowedTools',
  'mcpContextUris',
  'mcpServers',
  'enabledMcpjsonServers',
  'disabledMcpjsonServers',
  'hasTrustDialogAccepted',
  'hasClaudeMdExternalIncludesApproved',
  'hasClaudeMdExternalIncludesWarningShown',
]
/** Of a pane or a task. The copies of a team's roles lie beside their task's. */
const COPY_KEY_RE = /(?:-worktrees\/(?:p|t|check)-[0-9a-f]{12})+$/i

export const claudeEntryKey = (folder: string) => folder.replaceAll('\\', '/').replace(/\/+$/, '')

/** `change` edits the entries in place and says whether it did. A file that cannot be read is left alone. */
function changeProjects(failure: string, change: (projects: Record<string, unknown>) => boolean): Promise<void> {
  const revision = reviseForeignText(claudeConfigJson(), (text) => {
    const config = objectOnly(parsedOrNothing(text))
    if (!config) return text
    const projects = objectOrEmpty(config.projects)
    return change(projects) ? JSON.stringify({ ...config, projects }, null, 2) : text
  })
  return revision.catch((error: unknown) => console.warn(`[parallel] ${failure}`, error))
}

export const trustCopyForClaude = (repo: string, copy: string): Promise<void> =>
  changeProjects('доверие копии не записано', (projects) => {
    const main = objectOrEmpty(projects[claudeEntryKey(repo)])
    const own = objectOrEmpty(projects[claudeEntryKey(copy)])
    if (main.hasTrustDialogAccepted !== true || own.hasTrustDialogAccepted === true) return false
    for (const field of TRUST_FIELDS) if (field in main) own[field] = main[field]
    projects[claudeEntryKey(copy)] = own
    return true
  })

/** The user's answer to our own question. */
export async function passAnswerToClaude(folder: string): Promise<void> {
  const top = await answeredTop(folder)
  if (!top) return
  await changeProjects('ответ о доверии не передан Claude Code', (projects) => {
    const own = objectOrEmpty(projects[claudeEntryKey(top)])
    if (own.hasTrustDialogAccepted === true) return false
    projects[claudeEntryKey(top)] = { ...own, hasTrustDialogAccepted: true }
    return true
  })
}

/** Claude Code asks in the copy, and means the project. */
export async function adoptTrust(copies: Iterable<PaneCopy>): Promise<void> {
  for (const { repo, copy } of copies) {
    if (!(await isTrusted(repo)) && (await isTrusted(copy))) await trustFolder(repo)
  }
}

const projectBeside = (copy: string) => projectOf(resolve(copy))

/** Removes the entries of copies whose folders are gone, but none of a disk that is away with the whole project. */
export async function forgetCopiesForClaude(): Promise<void> {
  const { projects } = (await readForeignObject(claudeConfigJson())) ?? {}
  const copies: string[] = []
  for (const copy of Object.keys(objectOrEmpty(projects)).filter((key) => COPY_KEY_RE.test(key))) {
    const answers = requireDisk(projectBeside(copy)).then(() => copies.push(copy))
    await answers.catch(() => {}) // another time
  }
  if (copies.length === 0) return
  await changeProjects('записи копий в ~/.claude.json не убраны', (projects) => {
    const isGone = (copy: string) => !existsSync(copy) && existsSync(projectBeside(copy))
    const gone = copies.filter((copy) => copy in projects && isGone(copy))
    for (const copy of gone) delete projects[copy]
    return gone.length > 0
  })
}
