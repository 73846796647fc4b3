import { join } from 'node:path'
import { configuration, type Settings, yeltoPath } from '#main/base/platform'
import type { ToolFamily } from '#main/base/rpc'
import type { Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import { keepPicture, type Shell } from '#main/window/shell'
import { isRecord, messageOf, type Result } from '#shared/base'
import type { PhoneInputEvent } from '#shared/phone'
import { createAgentPane } from './agent-pane.ts'
import { syncPhoneSkill } from './agents/skill.ts'
import { createHumanCalls } from './human-calls.ts'
import type { PhoneManager } from './manager/index.ts'
// Not by way of the index: that would bring the whole manager into every start.
import { createPhonePrefs } from './manager/prefs.ts'
import { createPageWatches } from './page-watches.ts'
import { readPairing } from './pairing-form.ts'

/** The outcome for a page that shows the reason of a failure. */
async function outcome<Done extends object>(work: () => Promise<Done>): Promise<Result<Done>> {
  try {
    return { ok: true, ...(await work()) }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

export interface PhoneDeps {
  settings: Settings
  /** What waits for the user. */
  attention: Harness['attention']
  shell: Pick<Shell, 'ui' | 'inPage' | 'broadcast'>
}

/** Phones at this computer, for the phone pane and for agents. */
export function createPhone({ settings, attention, shell }: PhoneDeps) {
  const dataDir = () => yeltoPath('phone')
  const prefs = createPhonePrefs(join(dataDir(), 'prefs.json'))
  let started: Promise<PhoneManager> | undefined

  const agentsMayUse = () => settings.current().phoneMcp && prefs.used()
  function syncSkill() {
    if (!configuration.smoke) syncPhoneSkill(agentsMayUse())
  }

  async function start(): Promise<PhoneManager> {
    const [{ startPhones }] = await Promise.all([import('./start.ts'), prefs.load()])
    const manager = startPhones(prefs, dataDir())
    manager.on('state', (state) => shell.broadcast('phone:state', state))
    manager.on('busy', (busy) => shell.broadcast('phone:busy', busy))
    manager.on('agentTouch', (touch) => shell.broadcast('phone:agent-touch', touch))
    manager.on('human', (request) => shell.broadcast('phone:human', request))
    manager.on('used', syncSkill)
    return manager
  }
  /** Nothing of the phones is loaded before the first call. */
  function phones(): Promise<PhoneManager> {
    started ??= start()
    return started
  }

  const watches = createPageWatches(phones)

  settings.on('saved', (now, before) => {
    if (now.phoneMcp !== before.phoneMcp) syncSkill()
  })

  const subsystem = {
    requests: {
      'phone:list': async () => (await phones()).list(),
      'phone:watch': (on, page) => watches.watch(page, on),
      'phone:connect': ({ id, via }) =>
        outcome(async () => {
          await (await phones()).connect(id, via)
          return {}
        }),
      async 'phone:disconnect'(id) {
        const manager = await phones()
        // The phone may have gone already.
        await manager.disconnect(id).catch((error) => console.error('[phone] отключение:', error))
        return { ok: true }
      },
      'phone:wireless': (id) => outcome(async () => ({ message: await (await phones()).enableWireless(id) })),
      'phone:pair': (typed) =>
        outcome(async () => {
          const pairing = readPairing(typed)
          const manager = await phones()
          return { message: await manager.pairAndroid(pairing) }
        }),
      async 'phone:rename'({ id, name }) {
        const manager = await phones()
        manager.rename(id, name)
        return { ok: true }
      },
      'phone:subscribe': ({ key, id, on }, page) => watches.subscribe(page, key, id, on),
      'phone:input': ({ id, ev }, page) => isRecord(ev) && watches.input(page, id, ev as PhoneInputEvent),
      'phone:screenshot': (id) =>
        outcome(async () => {
          const { png } = await (await phones()).driver(id).screenshot()
          await shell.ui().desktop.clipboard.writeImage(png)
          return { path: await keepPicture(png, 'phone') }
        }),
      async 'phone:human-resolve'({ id, ok }) {
        const manager = await phones()
        manager.resolveHuman(id, ok)
        return { ok: true }
      },
      'phone:humans': async () => (await phones()).pendingHumans(),
    },
    start: [
      {
        name: 'phone-skill',
        after: ['window'],
        async run() {
          await prefs.load()
          syncSkill()
        },
      },
    ],
    quit: {
      saves: [{ name: 'phone', run: prefs.saved }],
      kills: [{ name: 'phone', run: async () => started && (await started).dispose() }],
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    /** The phone as tools for agents. */
    async tools(): Promise<ToolFamily> {
      const [{ createPhoneFamily }, { toJpeg, readText }] = await Promise.all([
        import('./agents/family.ts'),
        import('./pictures.ts'),
        prefs.load(),
      ])
      const ensurePane = createAgentPane(shell.inPage)
      return createPhoneFamily({
        manager: phones,
        enabled: agentsMayUse,
        ensurePane,
        callHuman: createHumanCalls(attention, ensurePane),
        toJpeg,
        ocr: readText,
      })
    },
  }
}
