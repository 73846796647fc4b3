// Who does not want it is not talked about: a start with the default settings reaches nobody outside this computer.

import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { findBrowser } from '../../src/desktop/browser/browser-program.ts'
import { isRunning } from './support/agents.ts'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { savedState, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney()

/** Runs first in every Node process: notes the names and addresses that it asks for. */
const watchNode = (file: string) => `
import dns from 'node:dns'
import { appendFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { Socket } from 'node:net'
const note = (host) => typeof host === 'string' && appendFileSync(${JSON.stringify(file)}, host + '\\n')
for (const owner of [dns, dns.promises]) {
  const { lookup } = owner
  owner.lookup = (host, ...rest) => (note(host), lookup(host, ...rest))
}
syncBuiltinESMExports()
const { connect } = Socket.prototype
Socket.prototype.connect = function (...given) {
  const [target, host] = given.flat()
  note(typeof target === 'object' ? target.host : host)
  return connect.apply(this, given)
}`

const LOOPBACK = /^(?:localhost|127\.[\d.]+|::1|)$/

interface NetLog {
  constants: { logEventTypes: Record<string, number> }
  events: { type: number; params?: { host?: string } }[]
}

/** A browser that took too long to end was killed, and its log stops after one of the events. */
function readLog(file: string): NetLog {
  const text = readFileSync(file, 'utf8')
  return JSON.parse(text.endsWith('}\n') ? text : `${text.slice(0, text.lastIndexOf(',\n'))}]}`)
}

/** The names that a browser has looked up, by its own log. */
function lookedUp(file: string): string[] {
  const { constants, events } = readLog(file)
  const job = constants.logEventTypes.HOST_RESOLVER_MANAGER_JOB
  return events.flatMap(({ type, params }) => (type === job && params?.host) || [])
}

test('neither the application nor its browsers reach for another computer', async () => {
  const { home, write } = journey.place
  const reached = join(home, 'reached.txt')
  const watch = join(home, 'watch.mjs')
  const browser = join(home, 'browser')
  writeFileSync(reached, '')
  writeFileSync(watch, watchNode(reached))
  writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' --log-net-log="${home}/net-$$.json" "$@"\n`, {
    mode: 0o755,
  })

  let visited = false
  /** A proxy looks names up for its clients, so no log of theirs has them. */
  const asProxy: string[] = []
  const server = createServer(({ url = '' }, response) => {
    if (url.startsWith('/')) visited = true
    else asProxy.push(url)
    response.end('<!doctype html><title>Здесь</title>')
  }).on('connect', ({ url = '' }, socket) => {
    asProxy.push(url)
    socket.destroy()
  })
  const address = `http://127.0.0.1:${await listenOn(server)}/`
  const tabs = [{ url: address }]
  const site = { id: 'b', agent: 'browser', title: 'Браузер', browser: { scope: 'workspace', tabs, activeIndex: 0 } }
  write('app/settings.json', { onboarded: true, startOnDashboard: false })
  write('app/state.json', savedState(workspace('w', home, [shellPane('t'), site])))
  try {
    const proxy = { HTTP_PROXY: address, HTTPS_PROXY: address, http_proxy: address, https_proxy: address }
    const env = { NODE_OPTIONS: `--import=${watch}`, YELTO_BROWSER_PATH: browser, YELTO_SMOKE: '', ...proxy }
    const { log, quit } = await journey.start({ env })
    await until('the page', () => visited)
    // By then the browsers have asked for all that they want at a start.
    await until('a quiet moment', () => log().includes('[gpu] renderer:'))
    expect(await quit()).toBe(0)
  } finally {
    await closeServer(server)
  }
  expect(asProxy).toEqual([])
  const names = readFileSync(reached, 'utf8').split('\n')
  expect(names).toContain('127.0.0.1')
  expect(names.filter((name) => !LOOPBACK.test(name))).toEqual([])
  const logs = readdirSync(home).filter((name) => name.startsWith('net-'))
  expect(logs).toHaveLength(2)
  // On a busy machine the application leaves before its browsers, whose ids their logs bear.
  for (const name of logs) {
    const pid = Number(/\d+/.exec(name)?.[0])
    await until(`the end of the browser ${pid}`, () => !isRunning({ pid }))
  }
  expect(logs.flatMap((name) => lookedUp(join(home, name)))).toEqual([])
})
