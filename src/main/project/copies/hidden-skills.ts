// What a copy is given of loose skills would be new files to git, and so its agent's work.
import { existsSync } from 'node:fs'
import { lstat, mkdir } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { safeFile, trackedIn } from '#main/base/git'
import { readOptional, reviseForeignText } from '#main/base/platform'
import { lineFor } from './excludes.ts'

const RULES = '.gitignore'
/** Where skills are hidden from git, the nearest place first. */
const HIDING = ['.claude/skills', '.agents/skills', '.claude', '.agents']

/** Rules there would be a file of the copy's own, and neither of its branch nor behind a link. */
async function mayHideIn(copy: string, folder: string): Promise<boolean> {
  for (const path of [folder, posix.dirname(folder)]) {
    const entry = path === '.' ? undefined : await lstat(join(copy, path)).catch(() => undefined)
    if (entry?.isSymbolicLink()) return false
  }
  return ((await readOptional(join(copy, folder, RULES))) ?? `/${RULES}`).startsWith(`/${RULES}`)
}

/**
 * From git, and in this copy alone: in the project the user may want to commit them. Others that were hidden before are seen
 * again, since they are committed by now, or somebody else's.
 */
export async function hideSkills(copy: string, skills: readonly string[]): Promise<void> {
  const places: string[] = []
  for (const folder of HIDING) if (await mayHideIn(copy, folder)) places.push(folder)
  const hasRules = (folder: string) => existsSync(join(copy, folder, RULES))
  if (skills.length === 0 && !places.some(hasRules)) return
  // A changed rule would itself count as work.
  const committed = await trackedIn(
    copy,
    places.map((folder) => `${folder}/${RULES}`),
  )
  const free = places.filter((folder) => !committed.includes(`${folder}/${RULES}`))
  for (const folder of free) {
    // Not by rules within the skill: it may be a link or a repository, and have its own.
    const lines = skills
      .filter((path) => free.find((place) => path.startsWith(`${place}/`)) === folder)
      .map((path) => lineFor(posix.relative(folder, path)))
    if (lines.length === 0 && !hasRules(folder)) continue
    await mkdir(join(copy, folder), { recursive: true })
    await reviseForeignText(await safeFile(copy, `${folder}/${RULES}`), (text) => {
      const others = text.split(/\r?\n/).filter((line) => line && !line.startsWith('/'))
      return `${[`/${RULES}`, ...lines, ...others].join('\n')}\n`
    })
  }
}
