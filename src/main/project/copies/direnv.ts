// direnv loads an `.envrc`, which often chooses the accounts of a project, only where the user has allowed it. A copy gets the
// answer given for its main folder.
import { existsSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { chosenHome, readOptional } from '#main/base/platform'
import { isInside, sha256 } from '#shared/platform'
import { movePaths } from './contents/moved-paths.ts'
import type { PaneCopy } from './pane-copy.ts'

const answersDir = () => join(chosenHome('XDG_DATA_HOME') || join(homedir(), '.local', 'share'), 'direnv')
/** Holds for this text alone: what an agent makes of it is blocked again, without our help. */
const allowedAt = (path: string, text: string) => join(answersDir(), 'allow', sha256(`${path}\n${text}`))
const deniedAt = (path: string) => join(answersDir(), 'deny', sha256(`${path}\n`))

async function passAnswer({ repo, copy }: PaneCopy, path: string): Promise<void> {
  const main = join(repo, relative(copy, path))
  const [text, own] = await Promise.all([main, path].map(readOptional))
  if (text === undefined || own === undefined) return
  if (own !== text && own !== movePaths(repo, copy)(Buffer.from(text)).toString()) return
  const isAllowed = existsSync(allowedAt(main, text)) && !existsSync(deniedAt(main))
  const answer = allowedAt(path, own)
  const given = await readOptional(answer)
  // direnv ends the line. So an answer that the user has given in the copy itself is told from ours, and stays.
  if (isAllowed && given === undefined) await writeFile(answer, path)
  else if (!isAllowed && given === path) await rm(answer, { force: true })
}

/** direnv takes the first `.envrc` that it finds from the program's folder upwards. */
export async function passAnswersToDirenv(place: PaneCopy): Promise<void> {
  if (!existsSync(answersDir())) return
  try {
    for (let folder = place.cwd; isInside(place.copy, folder); folder = dirname(folder)) {
      await passAnswer(place, join(folder, '.envrc'))
    }
  } catch (error) {
    console.warn(`[parallel] ответ для direnv не передан копии ${place.copy}:`, error)
  }
}
