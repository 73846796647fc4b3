#!/usr/bin/env node
// Очередь выпуска окон-агентов. Этот файл пишет само приложение YeltoCode: правки в нём пропадут.
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'

const START_WAIT_MS = 100000
/** Longer than the application lets a pane wait for its turn. */
const GIVE_UP_MS = 170000
/** So long the application may take to come back after a crash. */
const RESTART_MS = 60000
const NO_WAY_OUT = 'песочница не пускает к YeltoCode: запроси для этой команды выполнение вне песочницы и повтори её'
const IF_FORBIDDEN =
  '. Если это запрещено, попроси пользователя добавить её в sandbox.excludedCommands в настройках Claude Code'
const controlFile = process.env.YELTO_CONTROL_FILE || join(homedir(), '.yeltocode', 'control.json')
const late = new Error('YeltoCode не ответил за 170 секунд; выпуск может ещё идти — повтори эту же команду')

function readArguments(args) {
  const call = { command: (args.shift() || 'status').toLowerCase(), pane: process.env.YELTO_PANE_ID, failed: false }
  const words = []
  while (args.length > 0) {
    const [word, value] = args.shift().split(/(?<=^--(?:pane|branch))=/)
    if (value !== undefined) args.unshift(value)
    if (word === '--pane') call.pane = args.shift()
    else if (word === '--branch') call.branch = args.shift()
    else if (word === '--failed') call.failed = true
    else words.push(word)
  }
  return { ...call, note: words.join(' ').trim() }
}

function fail(message, code) {
  console.error(`yelto-release: ${message}`)
  process.exitCode = code
}

function tried(read) {
  try {
    return read()
  } catch {
    return undefined
  }
}

const parsed = (read) => tried(() => JSON.parse(read()))

/** 0 tells the agent that the turn is its own, so nothing but the queue's own answer may give it. */
function show(status, body) {
  const answer = parsed(() => body) || { text: `YeltoCode ответил ${status}` }
  console.log(answer.text || JSON.stringify(answer))
  process.exitCode = status === 200 && typeof answer.code === 'number' ? answer.code : 1
}

const control = () => parsed(() => readFileSync(controlFile, 'utf8'))

/** Each command can be repeated, so one that the application's end cut off is sent to the next one that starts. */
function failOrRepeat(error, call) {
  if (!call.reached) {
    // Codex names its sandbox also to commands that the user has let out of it, and an application that starts refuses.
    if (process.env.CODEX_SANDBOX_NETWORK_DISABLED && error.code !== 'ECONNREFUSED') return fail(NO_WAY_OUT, 1)
    if (process.env.SANDBOX_RUNTIME) return fail(NO_WAY_OUT + IF_FORBIDDEN, 1)
  }
  if (!call.lostAt) call.lostAt = Date.now()
  if (error === late || Date.now() > call.lostAt + RESTART_MS) return fail(error.message, 1)
  setTimeout(() => {
    const found = control()
    if (found) send(call, found)
    else failOrRepeat(error, call)
  }, 1000)
}

function send(call, { port, token }) {
  const { command, pane, note, branch, failed } = call
  const headers = { 'Content-Type': 'application/json', 'x-yelto-token': token, 'x-yelto-pane': pane }
  const place = { host: '127.0.0.1', port, method: 'POST', path: `/parallel/${command}`, headers, agent: false }
  const asked = request(place, (response) => {
    const chunks = []
    response.on('data', (chunk) => chunks.push(chunk))
    response.on('error', (error) => failOrRepeat(error, call))
    response.on('end', () => show(response.statusCode, Buffer.concat(chunks).toString()))
  })
  const timer = setTimeout(() => asked.destroy(late), GIVE_UP_MS).unref()
  asked.on('socket', (socket) => socket.on('connect', () => (call.reached = true)))
  asked.on('error', (error) => failOrRepeat(error, call))
  asked.on('close', () => clearTimeout(timer))
  // The agent may have removed the one in which its shell stands.
  const folder = tried(process.cwd)
  asked.end(JSON.stringify({ note, branch, folder, failed, waitMs: command === 'start' ? START_WAIT_MS : 0 }))
}

// The agent may have been led to its model by proxychains, which would lead this script away from the computer.
if (process.env.LD_PRELOAD) {
  delete process.env.LD_PRELOAD
  const { status } = spawnSync(process.execPath, process.argv.slice(1), { stdio: 'inherit' })
  process.exit(status === null ? 1 : status)
}

const call = readArguments(process.argv.slice(2))
const found = control()

if (!['start', 'done', 'abort', 'status'].includes(call.command)) {
  console.log('Команды: start "что сделано" | done [--failed "причина"] | abort | status')
  process.exitCode = 2
} else if (!call.pane) fail('запусти из окна YeltoCode (нет YELTO_PANE_ID)', 2)
else if (!found) fail('YeltoCode не запущен', 2)
else send(call, found)
