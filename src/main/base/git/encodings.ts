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
