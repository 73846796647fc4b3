import { writeFileSync } from 'node:fs'

const BLOCK_CHARS = 1_000_000

const LINES = [
  'src/main/programs/terminals/mirror.ts(120,7): error TS2322: Type "string" is not assignable to type "number".',
  '\x1b[32m✓\x1b[39m a window shows its page \x1b[2m(7 tests)\x1b[22m \x1b[33m461 ms\x1b[39m',
  '\x1b[1m\x1b[38;5;75mdrwxr-xr-x\x1b[0m  4 root root  4096 Dec 26 06:32 \x1b[34mfolder\x1b[0m',
  'Сохранённые проекты прочитаны, найдено рабочих областей: 10, панелей: 50.',
  '\x1b[48;2;20;60;30m+  const size = measure(host) // \x1b[3mкомментарий\x1b[23m\x1b[49m',
  '├── \x1b[36mnode_modules\x1b[0m ─ 213 packages │ 48.2 MB',
  '',
]

/** A megabyte of what build tools, agents and listings print: plain text, colours, Russian letters, frames. */
export function sampleBlock(): string {
  let text = ''
  for (let line = 0; text.length < BLOCK_CHARS; line++) text += `${line} ${LINES[line % LINES.length]}\r\n`
  return text
}

/** Writes the block many times; answers how many characters the file holds. */
export function writeSample(path: string, blocks: number): number {
  const block = sampleBlock()
  writeFileSync(path, block.repeat(blocks))
  return block.length * blocks
}
