import { constants } from 'node:fs'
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
  // Some disks take names that differ in their capitals for the same one.
  const taken = new Set((await readdir(to)).map((name) => name.toLowerCase()))
  for (const name of names) {
    let free = name
    for (let n = 1; taken.has(free.toLowerCase()); n++) free = `Claude Code${n > 1 ? ` ${n}` : ''} - ${name}`
    taken.add(free.toLowerCase())
    await copyFile(join(from, name), join(to, free), constants.COPYFILE_EXCL)
    await rm(join(from, name))
  }
}
