#!/usr/bin/env node
// Очередь выпуска окон-агентов. Этот файл пишет само приложение YeltoCode: правки в нём пропадут.
import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'

const START_WAIT_MS = 100000
/** Longer than the application lets a pane wait for its turn. */
const GIVE_UP_MS = 170000

function readArguments(args) {
  const call = { command: (args.shift() || 'status').toLowerCase(), pane: process.env.YELTO_PANE_ID, failed: false }
  const words = []
  while (args.length > 0) {
    const word = args.shift()
    if (word === '--pane') call.pane = args.shift()
    else if (word === '--failed') call.failed = true
    else words.push(word)
  }
  return { ...call, note: words.join(' ').trim() }
}

function fail(message, code) {
  console.error(`yelto-release: ${message}`)
  process.exitCode = code
}

function parsed(read) {
  try {
    return JSON.parse(read())
  } catch {
    return undefined
  }
}

/** 0 tells the agent that the turn is its own, so nothing but the queue's own answer may give it. */
function show(status, body) {
  const answer = parsed(() => body) || { text: `YeltoCode ответил ${status}` }
  console.log(answer.text || JSON.stringify(answer))
  process.exitCode = status === 200 && typeof answer.code === 'number' ? answer.code : 1
}

function send({ command, pane, note, failed }, { port, token }) {
  const headers = { 'Content-Type': 'application/json', 'x-yelto-token': token, 'x-yelto-pane': pane }
  const place = { host: '127.0.0.1', port, method: 'POST', path: `/parallel/${command}`, headers, agent: false }
  const asked = request(place, (response) => {
    const chunks = []
    response.on('data', (chunk) => chunks.push(chunk))
    response.on('error', (error) => fail(error.message, 1))
    response.on('end', () => show(response.statusCode, Buffer.concat(chunks).toString()))
  })
  const late = new Error('YeltoCode не ответил за 170 секунд; выпуск может ещё идти — повтори эту же команду')
  setTimeout(() => asked.destroy(late), GIVE_UP_MS).unref()
  asked.on('error', (error) => fail(error.message, 1))
  asked.end(JSON.stringify({ note, failed, waitMs: command === 'start' ? START_WAIT_MS : 0 }))
}

const call = readArguments(process.argv.slice(2))
const controlFile = process.env.YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')
const control = parsed(() => readFileSync(controlFile, 'utf8'))

if (!['start', 'done', 'abort', 'status'].includes(call.command)) {
  console.log('Команды: start "что сделано" | done [--failed "причина"] | abort | status')
  process.exitCode = 2
} else if (!call.pane) fail('запусти из окна YeltoCode (нет YELTO_PANE_ID)', 2)
else if (!control) fail('YeltoCode не запущен', 2)
else send(call, control)
