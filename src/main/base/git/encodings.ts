// Texts that are no UTF-8: older sites, and what 1C exports, are mostly in the encoding of Russian Windows.
import { isUtf8 } from 'node:buffer'
import { gitList, runGitBytes } from './runner.ts'
import { valuesOf } from './working-tree.ts'

const WINDOWS = new TextDecoder('windows-1251')

/** Line by line: where a file has changed its encoding, a diff holds both. */
export function readableText(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString()
  const lines = bytes.toString('latin1').split('\n')
  const readable = lines.map((line) => {
    const own = Buffer.from(line, 'latin1')
    return isUtf8(own) ? own.toString() : WINDOWS.decode(own)
  })
  return readable.join('\n')
}

const LOST = '\uFFFD'
/** What git makes of it where it turns such a file into UTF-8 itself, by the attribute `working-tree-encoding`. */
const LOST_IN_WINDOWS = WINDOWS.decode(Buffer.from(LOST))

/**
 * Whether a text in UTF-8 has the mark of lost letters; nothing for all else. A project's data and pictures may be long, so they
 * are read as they come.
 */
async function saysLost(dir: string, blob: string, mark: string): Promise<boolean | undefined> {
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let isText = true
  let found = false
  let end = ''
  const read = (chunk?: Buffer) => {
    if (!isText) return
    try {
      const text = end + decoder.decode(chunk, { stream: chunk !== undefined })
      found = text.includes(mark) || found
      end = text.slice(-mark.length)
    } catch {
      isText = false
    }
  }
  await runGitBytes(dir, ['cat-file', 'blob', blob], { onOutput: read })
  read()
  return isText ? found : undefined
}

/** The files that have the mark more or less often than before, with both versions. */
async function changedMarks(dir: string, from: string, to: string, mark: string) {
  // `-S` only counts. To compare the lines, as `-G` does, git may need minutes for one long table.
  const which = ['-r', '-z', '--no-renames', '--no-textconv', '--diff-filter=M', `-S${mark}`]
  const records = await gitList(dir, ['diff-tree', ...which, from, to, '--'])
  const files: { path: string; before: string; now: string }[] = []
  for (let at = 0; at < records.length; at += 2) {
    const [, , before = '', now = ''] = records[at]!.split(' ')
    files.push({ path: records[at + 1]!, before, now })
  }
  return files
}

/**
 * The files of which letters were lost between two commits: a program has read such a text as UTF-8 and written back all of it.
 * No test of a site notices that.
 */
export async function lostLetters(dir: string, from: string, to: string): Promise<string[]> {
  const lost: string[] = []
  for (const { path, before, now } of await changedMarks(dir, from, to, LOST)) {
    if ((await saysLost(dir, now, LOST)) && (await saysLost(dir, before, LOST)) === undefined) lost.push(path)
  }
  const others = await changedMarks(dir, from, to, LOST_IN_WINDOWS)
  const paths = others.map(({ path }) => path)
  const encodings = await valuesOf('working-tree-encoding', dir, paths)
  for (const { path, before, now } of others) {
    if (!encodings.has(path) || !(await saysLost(dir, now, LOST_IN_WINDOWS))) continue
    if (!(await saysLost(dir, before, LOST_IN_WINDOWS))) lost.push(path)
  }
  return lost
}

/** For agents. `from`: a commit that has the letters. */
export const howToRestoreLetters = (from: string): string =>
  `Эти файлы не в UTF-8 (обычно в windows-1251), а записаны как UTF-8. Верни их прежними (git checkout ${from.slice(0, 12)} -- <файл>), ` +
  'внеси свои правки заново скриптом, который читает и пишет в их кодировке, и закоммить.'
