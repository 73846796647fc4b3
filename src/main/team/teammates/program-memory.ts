import { copyFile, mkdir, readdir, realpath, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { claudeProjectDir } from '#main/programs/sessions'

/**
 * Claude Code has a memory of its own for each folder, and teammates wrote there too, where no other program and not even
 * the user would look. What they have noted comes into the memory of their home.
 */
export async function bringProgramMemory(home: string): Promise<void> {
  const [from, to] = [join(claudeProjectDir(await realpath(home)), 'memory'), join(home, 'memory')]
  const entries = await readdir(from, { withFileTypes: true }).catch(() => []) // it has noted nothing
  const names = entries.filter((entry) => entry.isFile() && /\.md$/i.test(entry.name)).map(({ name }) => name)
  if (names.length === 0) return
  await mkdir(to, { recursive: true })
  const taken = new Set(await readdir(to))
  for (const name of names) {
    await copyFile(join(from, name), join(to, taken.has(name) ? `Claude Code - ${name}` : name))
    await rm(join(from, name))
  }
}
