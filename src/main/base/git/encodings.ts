// Texts that are no UTF-8: older sites, and what 1C exports, are mostly in the encoding of Russian Windows.
import { isUtf8 } from 'node:buffer'
import { gitList, runGitBytes } from './runner.ts'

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

/**
 * The files of which letters were lost between two commits: a program has read such a text as UTF-8 and written back all of it.
 * No test of a site notices that.
 */
export async function lostLetters(dir: string, from: string, to: string): Promise<string[]> {
  const which = ['-r', '-z', '--no-renames', '--no-textconv', '--diff-filter=M', `-G${LOST}`]
  const records = await gitList(dir, ['diff-tree', ...which, from, to, '--'])
  const lost: string[] = []
  for (let at = 0; at < records.length; at += 2) {
    const [, , before = '', now = ''] = records[at]!.split(' ')
    const textOf = (blob: string) => runGitBytes(dir, ['cat-file', 'blob', blob])
    const text = await textOf(now)
    if (isUtf8(text) && text.includes(LOST) && !isUtf8(await textOf(before))) lost.push(records[at + 1]!)
  }
  return lost
}

/** For agents. `from`: a commit that has the letters. */
export const howToRestoreLetters = (from: string): string =>
  `Эти файлы не в UTF-8 (обычно в windows-1251), а записаны как UTF-8. Верни их прежними (git checkout ${from.slice(0, 12)} -- <файл>), ` +
  'внеси свои правки заново скриптом, который читает и пишет в их кодировке, и закоммить.'
