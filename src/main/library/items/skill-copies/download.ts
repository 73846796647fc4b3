import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, posix, relative } from 'node:path'
import type { ReadEntry } from 'tar'
import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { configuration } from '#main/base/platform'
import type { SkillSource } from './source.ts'

const SKILL_MAX_FILES = 400
const SKILL_MAX_BYTES = 40 * 1024 * 1024

const FILES = ['File', 'OldFile', 'ContiguousFile']

/**
 * Whether a link leads to something in the same folder: agents read what it points to. Steps up may only come first,
 * because after the name of another link they could lead out.
 */
function staysInside(path: string, target: string): boolean {
  const inOrder = posix.normalize(target) === target.replace(/\/$/, '') || target === './'
  const end = posix.normalize(posix.join(posix.dirname(path), target))
  return inOrder && !posix.isAbsolute(target) && !target.includes('\\') && end !== '..' && !end.startsWith('../')
}

const leadsOut = (path: string) => new Error(`в скилле есть ссылка, которая ведёт за его пределы: ${path}`)

/**
 * Keeps what belongs to the skill, and refuses the whole of it for anything that a skill has no need of. `folder`: the skill's in
 * the repository, which may be one skill itself.
 */
function createGate(folder: string) {
  const prefix = folder && `${folder}/`
  let files = 0
  let bytes = 0
  return ({ path: name, type, linkpath = '', size }: ReadEntry): string | undefined => {
    // All lies in one folder, named after the repository as that is called by now.
    const place = name.slice(name.indexOf('/') + 1)
    if (!place.startsWith(prefix) || place === prefix) return
    const path = place.slice(prefix.length)
    if (path.split(/[/\\]/).includes('..')) throw new Error(`в скилле недопустимый путь: ${path}`)
    const isLink = type === 'SymbolicLink' && staysInside(path, linkpath)
    if (!isLink && !FILES.includes(type) && type !== 'Directory') {
      throw leadsOut(path)
    }
    if (FILES.includes(type)) files++
    bytes += size
    if (files > SKILL_MAX_FILES || bytes > SKILL_MAX_BYTES) {
      throw new Error('скилл неожиданно большой — установка отменена')
    }
    return path
  }
}

export interface Staged {
  folder: string
  files: number
  remove(): Promise<void>
}

/** The skill's files in a temporary folder of their own. The archive is never whole in memory or on the disk. */
export async function downloadSkill(slug: string, source: SkillSource, signal: AbortSignal): Promise<Staged> {
  const { owner, repository, sha, path } = source
  const address = `${configuration.sourceArchives}/${owner}/${repository}/tar.gz/${sha}`
  const response = await fetchBySystemProxy(address, { signal }).catch((error) => {
    throw new Error(`источник не отвечает: ${networkReason(error)}`)
  })
  if (!response.ok || !response.body) {
    await response.body?.cancel()
    throw new Error(`источник ответил ${response.status}`)
  }
  const folder = await realpath(await mkdtemp(join(tmpdir(), `yelto-skill-${slug}-`)))
  const remove = () => rm(folder, { recursive: true, force: true })
  try {
    const files = await extract(response.body, path, folder)
    if (files === 0) throw new Error('в источнике нет файлов скилла')
    if (!existsSync(join(folder, 'SKILL.md'))) throw new Error('в источнике нет обязательного SKILL.md')
    return { folder, files, remove }
  } catch (error) {
    await remove()
    throw error
  }
}

async function extract(archive: AsyncIterable<Uint8Array>, source: string, folder: string): Promise<number> {
  const { Parser } = await import('tar')
  const parser = new Parser({ strict: true })
  const admit = createGate(source)
  const links: { path: string; target: string }[] = []
  let files = 0
  let reading: ReadEntry | undefined
  let written: Promise<unknown> = Promise.resolve()
  let refuse: (error: unknown) => void = () => {}
  const refused = new Promise<never>((_resolve, reject) => {
    refuse = reject
  })
  // Noticed at the next step below, whenever that is.
  refused.catch(() => {})

  async function take(entry: ReadEntry) {
    const path = admit(entry)
    if (!path) return void entry.resume()
    const place = join(folder, path)
    const body = await entry.concat()
    if (entry.type === 'SymbolicLink') links.push({ path: place, target: entry.linkpath ?? '' })
    else if (entry.type === 'Directory') await mkdir(place, { recursive: true })
    else {
      files++
      await mkdir(dirname(place), { recursive: true })
      await writeFile(place, body, { mode: (entry.mode ?? 0) & 0o100 ? 0o755 : 0o644 })
    }
  }
  parser.on('error', refuse)
  parser.on('entry', (entry: ReadEntry) => {
    reading = entry
    written = Promise.all([written, take(entry).catch(refuse)])
  })

  try {
    for await (const chunk of archive) {
      const taken = parser.write(Buffer.from(chunk)) || new Promise((resolve) => parser.once('drain', resolve))
      await Promise.race([taken, refused])
    }
    const ended = new Promise((resolve) => parser.on('end', resolve))
    parser.end()
    await Promise.race([ended, refused])
    await Promise.race([written, refused])
  } catch (error) {
    reading?.destroy()
    await written
    throw error
  }
  // Only now, so that no file was written through one.
  for (const { path, target } of links) {
    const parent = dirname(path)
    await mkdir(parent, { recursive: true })
    // Behind another link its target would start from elsewhere than was checked.
    if ((await realpath(parent)) !== parent) throw leadsOut(relative(folder, path))
    await symlink(target, path)
  }
  return files
}
