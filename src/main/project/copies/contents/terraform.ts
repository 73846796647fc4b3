// Terraform notes in each folder by itself which workspace and which backend are chosen there. What an agent has planned in its
// copy for one environment, the same command in the main folder would do to another.
import { join, posix } from 'node:path'
import { readForeignObject, readOptional } from '#main/base/platform'
import { objectOrEmpty } from '#shared/base'
import { movePaths } from './moved-paths.ts'
import type { Places } from './tree-calls.ts'

const NOTES = /^((?:.*\/)?\.terraform)(?:\/|$)/

export const isNoteOfTerraform = (path: string): boolean => NOTES.test(path)

async function chosenIn(notes: string) {
  const workspace = (await readOptional(join(notes, 'environment')))?.trim() || 'default'
  const { backend } = (await readForeignObject(join(notes, 'terraform.tfstate'))) ?? {}
  const { type, config } = objectOrEmpty(backend)
  // Newer versions also note what isn't set.
  return { workspace, backend: type ? JSON.stringify({ type, config }, (_, value) => value ?? undefined) : '' }
}

/** Where Terraform would build elsewhere from the main folder than from the copy. `ignored`: what git ignores in that. */
export async function otherEnvironments({ repo, copy }: Places, ignored: readonly string[]): Promise<string[]> {
  const found: string[] = []
  const move = movePaths(repo, copy)
  for (const notes of new Set(ignored.flatMap((path) => NOTES.exec(path)?.[1] ?? []))) {
    const [main, own] = [await chosenIn(join(repo, notes)), await chosenIn(join(copy, notes))]
    const folder = posix.dirname(notes)
    if (main.workspace !== own.workspace) found.push(`${folder}: workspace ${main.workspace}, в копии ${own.workspace}`)
    // Without one Terraform asks for it.
    else if (main.backend && own.backend && move(Buffer.from(main.backend)).toString() !== own.backend) {
      found.push(`${folder}: другой backend`)
    }
  }
  return found
}
