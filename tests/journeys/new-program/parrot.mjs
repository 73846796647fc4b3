#!/usr/bin/env node
// An agent program that nobody has heard of: it repeats what it is told, and keeps its sessions in ~/.parrot.
import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

const [option, named] = process.argv.slice(2)
if (option === '--version') {
  console.log('parrot 1.0.0')
  process.exit()
}

const folder = join(homedir(), '.parrot')
mkdirSync(folder, { recursive: true })
const session = join(folder, `${option === '--resume' ? named : `parrot-${process.pid}`}.jsonl`)
const note = (role, text) => appendFileSync(session, `${JSON.stringify({ role, text, cwd: process.cwd() })}\n`)

if (option === '--resume') {
  for (const line of readFileSync(session, 'utf8').trimEnd().split('\n')) console.log(JSON.parse(line).text)
}
const input = createInterface({ input: process.stdin, output: process.stdout, prompt: '> ' })
input.on('line', (text) => {
  if (text.trim()) {
    note('user', text)
    note('assistant', `Попугай: ${text}`)
    console.log(`Попугай: ${text}`)
  }
  input.prompt()
})
input.prompt()
