import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { fileDigest, sha256 } from '#shared/platform'

const MIB = 1024 * 1024
const MOST = { depth: 20, entries: 2000, fileBytes: 8 * MIB, bytes: 32 * MIB, text: 128_000 }
const EXECUTABLE = 0o111

const CONTROL = /[\0-\x1f]/
const REQUIRED = [/^name:[ \t]*\S/, /^description:[ \t]*\S/]

export interface SkillPayload {
  /** Over the names, the execute bits and the bytes of all files. */
  hash: string
  /** The whole SKILL.md. */
  text: string
}

function frontMatter(text: string): string[] {
  const lines = text.split(/\r?\n/)
  return lines[0] === '---' ? lines.slice(1, Math.max(1, lines.indexOf('---', 1))) : []
}

/** A foreign skill as it lies in a folder. Fails for what could harm when it is copied into a project. */
export async function skillPayload(folder: string): Promise<SkillPayload> {
  const root = await realpath(folder)
  if ((await lstat(folder)).isSymbolicLink()) throw new Error('Каталог скилла заменён ссылкой')
  const lines: string[] = []
  let entries = 0
  let bytes = 0

  async function walk(place: string, depth: number) {
    if (depth > MOST.depth) throw new Error('Слишком глубокая структура скилла')
    for (const name of (await readdir(place)).sort()) {
      if (++entries > MOST.entries) throw new Error('Слишком много файлов скилла')
      if (CONTROL.test(name) || name.toLowerCase() === '.git') throw new Error('Недопустимый файл скилла')
      const path = join(place, name)
      const entry = await lstat(path)
      if (entry.isSymbolicLink()) throw new Error('Автоподбор не активирует ссылки из стороннего пакета')
      if (entry.isDirectory()) {
        await walk(path, depth + 1)
        continue
      }
      if (!entry.isFile() || entry.size > MOST.fileBytes) throw new Error('Недопустимый размер или тип файла скилла')
      bytes += entry.size
      if (bytes > MOST.bytes) throw new Error('Скилл превышает 32 МБ')
      lines.push([path.slice(root.length), entry.mode & EXECUTABLE, await fileDigest(path)].join('\0'))
    }
  }
  await walk(root, 0)

  const text = await readFile(join(root, 'SKILL.md'), 'utf8')
  const block = text.length <= MOST.text ? frontMatter(text) : []
  if (!REQUIRED.every((field) => block.some((line) => field.test(line)))) {
    throw new Error('Нет корректного SKILL.md с name и description')
  }
  return { hash: sha256(lines.join('\n')), text }
}
