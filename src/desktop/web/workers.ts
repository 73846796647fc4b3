// Shared and service workers, which belong to no page. The engine holds their requests against its rules, but not their
// sockets: those are checked inside the worker.

import type { Protocol } from 'devtools-protocol'
import { settledWithin } from '#shared/base'
import type { DevTools, Session } from '../protocol/devtools.ts'
import type { Identity } from '../web-types.ts'
import { introduce, watchNetwork } from './frames.ts'
import { type RefusalDeps, watchRefusals } from './refusals.ts'
import type { RequestRule } from './tab-extension.in-page.ts'
import { guardSockets } from './worker-sockets.in-page.ts'

export interface WorkersDeps {
  devtools: DevTools
  canAllow: RefusalDeps['canAllow']
  onLocalRefused(origin: string): void
}

/** Nothing listens there, and no other program may. */
const NOWHERE = 'ws://127.0.0.1:2/?'
const NOTHING = '(?!)'
/** Pages wait for their rules, but not for a worker in an endless loop: it opens no socket there. */
const BUSY_MS = 1000

/** What no socket of this host may reach, as a regular expression. */
export function refusedTo(host: string, rules: readonly RequestRule[]): string {
  const isExcepted = (domain: string) => host === domain || host.endsWith(`.${domain}`)
  const refused = rules.filter(
    ({ action, condition }) => action.type === 'block' && !condition.excludedInitiatorDomains?.some(isExcepted),
  )
  return refused.map(({ condition }) => condition.regexFilter).join('|') || NOTHING
}

export function createWorkers({ devtools, canAllow, onLocalRefused }: WorkersDeps) {
  /** Functions that give workers new rules, by the workers' sessions. */
  const guards = new Map<string, () => Promise<unknown>>()
  let rules: readonly RequestRule[] = []

  async function guard(session: Session, url: string, origin: string) {
    const host = URL.canParse(origin) ? new URL(origin).hostname : ''
    const args = [url, NOWHERE, refusedTo(host, rules)].map((text) => JSON.stringify(text))
    // Strict, or a stack trace would give the worker what the functions on it work with.
    const expression = `'use strict'; (${guardSockets})(${args})`
    const { result } = await session.send('Runtime.evaluate', { expression })
    return () =>
      session.send('Runtime.callFunctionOn', {
        objectId: result.objectId,
        functionDeclaration: 'function (refused) { this(refused) }',
        arguments: [{ value: refusedTo(host, rules) }],
      })
  }

  return {
    /** The worker still waits for its start. */
    prepare({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent, identity: Identity | undefined) {
      const session = devtools.session(sessionId)
      const { url } = targetInfo
      // The origin of a blob is its maker's.
      const origin = URL.canParse(url) ? new URL(url).origin : 'null'
      /** A worker may end at any moment. */
      const ignore = () => {}
      watchRefusals(session, {
        canAllow,
        isSocketRefused: async (url) => url.startsWith(NOWHERE) && canAllow(url.slice(NOWHERE.length)),
        tell: () => onLocalRefused(origin),
      })
      const start = () => {
        const guarded = guard(session, url, origin)
        guards.set(sessionId, () => guarded.then((update) => update()))
        const sent = [guarded, watchNetwork(session), identity && introduce(session, identity)]
        Promise.all([...sent, session.send('Runtime.runIfWaitingForDebugger')]).catch(ignore)
      }
      session.on('Inspector.targetReloadedAfterCrash', start)
      start()
    },
    forget: (sessionId: string) => guards.delete(sessionId),
    async setRules(wanted: readonly RequestRule[]) {
      rules = wanted
      await settledWithin(Promise.allSettled([...guards.values()].map((update) => update())), BUSY_MS)
    },
  }
}
