// What each setting does, seen where the user meets it, in the subsystems as the application puts them together.
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { listed } from '#bridge/testing'
import {
  createMemoryDesktop,
  createMemoryKeychain,
  type MemoryDesktop,
  type MemoryWindow,
  type PageMessages,
} from '#desktop'
import type { AppTools } from '#main/assistant/app-tools'
import { rpc } from '#main/assistant/app-tools/testing'
import { claudeHome, configuration, globalPath, yeltoPath } from '#main/base/platform'
import type { Browser } from '#main/browser/panes'
import { createTestWeb, signIn } from '#main/browser/panes/testing'
import { startAccountService } from '#main/online/account/testing'
import { createBuildSpawnSpec, type Harness, launchServices } from '#main/programs/harness'
import type { Sleep } from '#main/programs/sleep'
import { seemingTerminals } from '#main/programs/terminals/testing'
import type { Teammates } from '#main/team/teammates'
import type { Voice } from '#main/voice'
import { spoken, startSpeechServices } from '#main/voice/testing'
import type { AgentRunEvent } from '#shared/assistant'
import type { BrowserPaneState } from '#shared/browser'
import type { RtStatus } from '#shared/online/community'
import { platform } from '#shared/platform'
import type { ChatEvent, ChatMeta, ChatSendResult } from '#shared/programs/chats'
import type { AttentionReason } from '#shared/programs/harness'
import type { LimitFallbackOffer } from '#shared/programs/limits'
import type { FinishNotice } from '#shared/programs/notices'
import type { AppSettings } from '#shared/programs/settings'
import type { Effect, EffectsIn } from '#shared/programs/settings/testing'
import type { SpawnOptions } from '#shared/programs/terminals'
import type { TeammateAgent } from '#shared/team/teammates'
import type { ControlInvoke } from '#shared/window/shell'
import { type AgentHome, type AgentRun, createAgentHome } from '../../../../tests/agents/home.ts'
import { freePort } from '../../../../tests/free-port.ts'
import { createSubsystems, type Subsystems } from './subsystems.ts'
import { quitAll } from './testing.ts'

const PANE = 'p1'
const SESSION = '11111111-2222-4333-8444-555555555555'
const MINUTE = 60_000
const CLOCKS = ['Date', 'performance', 'setInterval'] as const
/** A resized window is looked at with the next frame. */
const FRAME_MS = 50
const port = await freePort()
/** Codex is signed in, and far from its limits. */
const CODEX_AT_REST = JSON.stringify({
  'account/read': { account: { type: 'chatgpt', planType: 'plus' }, requiresOpenaiAuth: true },
  'account/rateLimits/read': { rateLimits: { primary: { usedPercent: 10, windowDurationMins: 300 } } },
})

let agents: AgentHome
let speech: Awaited<ReturnType<typeof startSpeechServices>>
let account: Awaited<ReturnType<typeof startAccountService>>
let app: Subsystems
let desktop: MemoryDesktop
let main: MemoryWindow
let browser: ReturnType<typeof createTestWeb>
let table: PageMessages
const running = new Set<string>()
let starts = 0

const put = (path: string, text: string) => {
  mkdirSync(dirname(join(agents.home, path)), { recursive: true })
  writeFileSync(join(agents.home, path), text, { mode: 0o755 })
}
const part = <T>(member: string) => app.all.find((subsystem) => member in subsystem) as unknown as T
const ask = (channel: string, ...args: unknown[]) => table.request(main.page, channel, args)
const step = (wanted: string) =>
  app.all.flatMap(({ start = [] }) => start).find(({ name }) => name === wanted) ?? expect.fail(`no step ${wanted}`)
const sent = <T = unknown>(channel: string, window = main) =>
  window.page.sent.filter(([name]) => name === channel).map(([, payload]) => payload as T)

/** The page does what it is asked to. */
function answer({ id, cmd }: ControlInvoke) {
  const panes = [{ id: PANE, agent: 'claude' as const }]
  const result =
    cmd === 'list' ? listed([{ id: 'w', root: agents.project, panes }], 'w') : { paneId: 'new', paneIds: [] }
  void ask('control:response', { id, result })
}

/** Another start of the application, with the files of the last one. */
async function start() {
  // What an application reports tells by it from which start it comes.
  vi.spyOn(configuration, 'version', 'get').mockReturnValue(`1.0.${++starts}`)
  app = createSubsystems({ dist: agents.home, userData: agents.home }, { quitting: () => false, quit() {}, leave() {} })
  const memory = createMemoryDesktop()
  browser = createTestWeb(memory)
  desktop = { ...memory, web: async () => browser.web }
  await app.shell.openDesktop(async ({ messages }) => {
    table = messages
    return desktop
  })
  app.stored.keychain.use(createMemoryKeychain())
  await app.stored.loadSettings()
  await app.stored.loadWorkspaces()
  app.shell.openWindows(undefined)
  main = desktop.windows.list()[0] as MemoryWindow
  const { send } = main.page
  vi.spyOn(main.page, 'send').mockImplementation((channel, ...args) => {
    send(channel, ...args)
    if (channel === 'control:invoke') answer(args[0] as ControlInvoke)
  })
  app.terminals.takeBackend(seemingTerminals(running))
  await step('hooks').run()
}

async function stop() {
  for (const paneId of running) app.terminals.output.emitPty('pty:exit', { paneId, exitCode: 0 })
  running.clear()
  await quitAll(app)
}

beforeAll(async () => {
  speech = await startSpeechServices()
  account = await startAccountService()
})
afterAll(() => Promise.all([speech.close(), account.close()]))
beforeEach(async () => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  vi.stubEnv('YELTO_DATA_DIR', agents.home)
  vi.stubEnv('CLAUDE_CONFIG_DIR', '')
  vi.stubEnv('PATH', `${agents.home}/bin:${agents.env.PATH}`)
  vi.stubEnv('AGENT_CODEX_ANSWERS', CODEX_AT_REST)
  vi.spyOn(configuration, 'geminiApi', 'get').mockReturnValue(speech.url)
  vi.spyOn(configuration, 'voiceService', 'get').mockReturnValue({ tickets: `${speech.url}/tickets`, usage: '' })
  vi.spyOn(configuration, 'apiBase', 'get').mockReturnValue(account.url)
  account.asked.length = 0
  put('bin/whisper-cli', `#!/bin/sh\necho "$@" > ${agents.home}/hints\n`)
  mkdirSync(yeltoPath('phone'), { recursive: true })
  writeFileSync(yeltoPath('phone', 'prefs.json'), JSON.stringify({ used: true }))
  put('whisper/ggml-base.bin', 'model')
  put('whisper/ggml-tiny.bin', 'model')
  vi.useFakeTimers({ toFake: [...CLOCKS] })
  await start()
})
afterEach(async () => {
  vi.useRealTimers()
  await stop()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  agents.remove()
})

const until = <T>(read: () => T) => vi.waitUntil(read, { timeout: 30_000, interval: 5 })
const harness = () => part<Harness>('hooks')
const hook = (event: string, more = {}) => harness().hooks.claude({ paneId: PANE, event, ...more })

/** What a pane's process would be started with. */
async function launchOf(agent: string) {
  const build = createBuildSpawnSpec(launchServices(app.stored.keys))
  const settings = (await ask('settings:load')) as AppSettings
  const extras = { env: {}, settingsEnv: {}, configOverrides: [] }
  const { file, launchCmd } = build({ paneId: PANE, workspaceId: 'w', cwd: agents.project, agent }, settings, extras)
  return `${file}: ${launchCmd}`
}

async function openPane(options: Partial<SpawnOptions> = { agent: 'claude', agentSessionId: SESSION }) {
  const spawned = new Promise((resolve) => app.terminals.on('spawned', resolve))
  await ask('pty:spawn', { paneId: PANE, workspaceId: 'w', cwd: agents.project, ...options })
  await spawned
  await nextTurn()
}
function closePane() {
  running.delete(PANE)
  app.terminals.output.emitPty('pty:exit', { paneId: PANE, exitCode: 0 })
}

async function goesOnAfterNetworkFailure() {
  await openPane()
  hook('StopFailure', { error: 'server_error' })
  const answer = harness().willContinue(PANE)
  closePane()
  return answer
}

async function sleepsWithin(minutes: number) {
  const sleep = part<Sleep>('tick')
  vi.spyOn(platform, 'processTable').mockResolvedValue([{ pid: 2, ppid: 1, cmd: `claude ${PANE}` }])
  await openPane()
  hook('Stop')
  await sleep.tick()
  vi.advanceTimersByTime(minutes * MINUTE)
  const asleep = (await sleep.tick()).includes(PANE)
  closePane()
  return asleep
}
async function sleepsInView() {
  await ask('pty:watch', PANE)
  await ask('pane:shown', [PANE])
  return sleepsWithin(6)
}

/** What the pane of an agent at its limit is offered; the limit ends in an hour. */
async function offerAtLimit() {
  await openPane()
  const time = new Date(Date.now() + 60 * MINUTE).toLocaleTimeString('en', { hour: 'numeric', minute: '2-digit' })
  hook('StopFailure', { error: 'rate_limit', lastAssistantMessage: `You've hit your session limit · resets ${time}` })
  const { limitFallbackMode } = (await ask('settings:load')) as AppSettings
  const offer = async () => ((await ask('limits:fallbackList')) as LimitFallbackOffer[])[0]
  if (limitFallbackMode !== 'off') {
    await vi.waitFor(async () => expect((await offer())?.status).toMatch(/ready|blocked/), { timeout: 30_000 })
  }
  const offered = await offer()
  closePane()
  return offered
}

/** How the user, who is in another program, is called when a chat needs him. */
function callsFor(reason: AttentionReason) {
  for (const window of desktop.windows.list()) window.blur()
  const card = () => desktop.windows.list().find((window) => window !== main) as MemoryWindow | undefined
  main.page.sent.length = 0
  card()?.page.sent.splice(0)
  desktop.notifications.shown.length = 0
  harness().attention.attentionPush({ kind: 'chat', refId: randomUUID(), title: 'Чат', text: 'Да?', reason })
  const [shown] = desktop.notifications.shown
  return {
    sound: sent('notify:sound')[0],
    card: card() && sent<FinishNotice>('notify:add', card())[0],
    system: shown?.title,
  }
}

const signedIn = () => ask('account:login', 'user@example.com', 'password')

/** What the recogniser is started with when the user dictates. */
async function heardWith() {
  const hints = join(agents.home, 'hints')
  rmSync(hints, { force: true })
  const { sessionId } = (await ask('stt:start', { contextTerms: ['shop'] })) as { sessionId: string }
  table.message(main.page, 'stt:audio', [{ sessionId, data: spoken('раз') }])
  table.message(main.page, 'stt:vad', [{ sessionId, speaking: false }])
  await until(() => existsSync(hints) && readFileSync(hints, 'utf8').endsWith('\n'))
  await ask('stt:stop', sessionId, false)
  return readFileSync(hints, 'utf8')
}
async function heardInCloud() {
  await signedIn()
  speech.asked.length = 0
  const { sessionId, provider } = (await ask('stt:start', {})) as { sessionId: string; provider: string }
  await ask('stt:stop', sessionId, true)
  return `${provider} ${speech.asked.map(({ path }) => path).join(' ')}`
}

const command = (text: string, source = 'text') => ask('yelt:submit', { text, source })
/** The program with which the own agent answers what it has to think about, and its arguments. */
async function thoughtWith() {
  const before = agents.runs().length
  void command('подумай, что тут не так')
  const isAsked = ({ args }: AgentRun) => !args.some((arg) => ['--version', '--help', 'auth'].includes(arg))
  const run = await until(() => agents.runs().slice(before).find(isAsked))
  await ask('yelt:cancel')
  return `${run.program} ${run.args.join(' ')}`
}

/** What a run of the own agent gets from a tool. */
async function toolAnswers(name: string, args = {}) {
  const { url, release } = (await part<AppTools>('runSession').runSession())!
  const { value } = await rpc(url, 'tools/call', { name, arguments: args })
  release()
  return value.result.content[0].text as string
}
/** The tools that an agent in a pane gets. */
async function toolsInPane() {
  await openPane({ agent: 'codex' })
  const { url } = JSON.parse(readFileSync(globalPath('mcp', `${PANE}.json`), 'utf8'))
  const { value } = await rpc(url, 'tools/list')
  closePane()
  return value.result.tools.map(({ name }: { name: string }) => name) as string[]
}

async function webPane() {
  const before = browser.views.length
  main.page.sent.length = 0
  table.message(main.page, 'browser:closePane', ['web'])
  table.message(main.page, 'browser:attach', [{ paneId: 'web', tabs: [], activeIndex: 0 }])
  return until(() => browser.views[before])
}
async function passwordOffered() {
  const view = await webPane()
  await until(() => sent('browser:state').length > 0)
  vi.useFakeTimers({ toFake: [...CLOCKS, 'setTimeout'] })
  signIn(view, 'https://shop.example')
  await vi.advanceTimersByTimeAsync(10_000)
  vi.useFakeTimers({ toFake: [...CLOCKS] })
  const state = sent<BrowserPaneState>('browser:state').at(-1)
  return state?.savePrompt !== undefined
}

/** Has a new chat work on this. */
async function chat(text: string) {
  const { id } = (await ask('thread:create', { cwd: agents.project, engine: 'claude' })) as ChatMeta
  return { id, ...((await ask('chat:send', { chatId: id, text })) as ChatSendResult) }
}

const EFFECTS: EffectsIn<'application'> = {
  shell: { change: { shell: '/bin/own ' }, look: () => launchOf('shell'), seen: '/bin/own: null' },
  claudeCmd: {
    change: { claudeCmd: 'my-claude' },
    look: () => launchOf('claude'),
    seen: expect.stringContaining(': my-claude'),
  },
  codexCmd: {
    change: { codexCmd: 'my-codex' },
    look: () => launchOf('codex'),
    seen: expect.stringContaining(': my-codex'),
  },
  opencodeCmd: {
    change: { opencodeCmd: 'my-opencode' },
    look: () => ask('engines:detect', { force: true }),
    seen: expect.arrayContaining([expect.objectContaining({ id: 'opencode', command: 'my-opencode' })]),
  },
  claudeEffort: {
    change: { claudeEffort: 'high' },
    look: () => launchOf('claude'),
    seen: expect.stringContaining('--effort high'),
  },
  autoNameTerminal: {
    change: { autoNameTerminal: false },
    look: () => launchOf('codex'),
    seen: expect.not.stringContaining('thread-title'),
  },
  codexHooks: { change: { codexHooks: true }, look: () => launchOf('codex'), seen: expect.stringContaining('hooks') },
  controlPort: {
    change: { controlPort: port },
    async look() {
      await step('control').run()
      return JSON.parse(readFileSync(yeltoPath('control.json'), 'utf8')).port
    },
    seen: port,
  },
  shotHotkey: {
    change: { shotHotkey: 'Alt+Shift+7' },
    async look() {
      await step('shot').run()
      return [...desktop.globalKeys.grabbed.keys()]
    },
    seen: ['Alt+Shift+7'],
  },
  scaleOnShrink: {
    change: { scaleOnShrink: false },
    async look() {
      main.setBounds({ x: 0, y: 0, width: 1600, height: 900 })
      main.setBounds({ x: 0, y: 0, width: 1200, height: 675 })
      await pause(FRAME_MS)
      return main.page.zoom()
    },
    seen: 1,
  },
  autoContinueOnNetError: { change: { autoContinueOnNetError: false }, look: goesOnAfterNetworkFailure, seen: false },
  paneSleepMin: [
    { change: { paneSleepMin: 1 }, look: () => sleepsWithin(2), seen: true },
    { change: { paneSleepMin: 0 }, look: () => sleepsWithin(600), seen: false },
  ],
  paneSleepVisible: { change: { paneSleepVisible: false }, look: sleepsInView, seen: false },
  limitFallbackMode: [
    {
      given: { limitFallbackMode: 'off' },
      change: { limitFallbackMode: 'ask' },
      look: offerAtLimit,
      seen: expect.objectContaining({ mode: 'ask' }),
    },
    { change: { limitFallbackMode: 'auto' }, look: offerAtLimit, seen: expect.objectContaining({ mode: 'auto' }) },
  ],
  limitWaitThresholdMin: {
    change: { limitWaitThresholdMin: 90 },
    look: offerAtLimit,
    seen: expect.objectContaining({ choice: 'wait' }),
  },
  limitAutoResume: {
    given: { limitWaitThresholdMin: 90 },
    change: { limitAutoResume: false },
    look: offerAtLimit,
    seen: expect.not.objectContaining({ waitAt: expect.any(Number) }),
  },

  scrollback: {
    change: { scrollback: 200 },
    async look() {
      await openPane({ agent: 'shell' })
      app.terminals.output.emitPty('pty:data', { paneId: PANE, data: 'строка\r\n'.repeat(1000) })
      await new Promise<void>((resolve) => app.terminals.mirror.afterParsed(PANE, resolve))
      const { data } = (await ask('pty:snapshot', PANE)) as { data: string }
      closePane()
      // What a pane has printed stays in it at a smaller depth too.
      app.terminals.mirror.drop(PANE)
      return data.split('строка').length > 500
    },
    seen: false,
  },
  telemetryOptIn: {
    change: { telemetryOptIn: true },
    async look() {
      await openPane({ agent: 'shell' })
      closePane()
      return account.asked.filter(({ body }) => body.version === configuration.version).map(({ action }) => action)
    },
    seen: expect.arrayContaining(['telemetry']),
  },
  agentStatusHooks: {
    change: { agentStatusHooks: false },
    async look() {
      return readFile(join(claudeHome(), 'settings.json'), 'utf8').catch(() => '')
    },
    seen: expect.not.stringContaining('yelto-hook'),
  },
  soundOnFinish: {
    change: { soundOnFinish: true },
    look: () => callsFor('question').sound,
    seen: { choice: 'ding', volume: 0.6 },
  },
  soundId: {
    given: { soundOnFinish: true },
    change: { soundId: 'bell' },
    look: () => callsFor('question').sound,
    seen: { choice: 'bell', volume: 0.6 },
  },
  soundVolume: {
    given: { soundOnFinish: true },
    change: { soundVolume: 0.2 },
    look: () => callsFor('question').sound,
    seen: { choice: 'ding', volume: 0.2 },
  },
  notifyOnFinish: {
    change: { notifyOnFinish: true },
    look: () => callsFor('question').card,
    seen: expect.objectContaining({ title: 'Чат', text: 'Да?', sticky: false }),
  },
  notifyDnd: {
    given: { notifyOnFinish: true },
    change: { notifyDnd: true },
    look: () => callsFor('question').card,
    seen: undefined,
  },
  notifyStickyUntilReply: {
    given: { notifyOnFinish: true },
    change: { notifyStickyUntilReply: true },
    look: () => callsFor('question').card,
    seen: expect.objectContaining({ sticky: true }),
  },
  notifySystem: {
    change: { notifySystem: true },
    look: () => callsFor('question').system,
    seen: 'Чат — ждёт вас',
  },
  notifyDone: {
    given: { notifySystem: true },
    change: { notifyDone: false },
    look: () => callsFor('done').system,
    seen: undefined,
  },
  voiceVocabulary: {
    change: { voiceVocabulary: [{ id: '1', text: 'Лавка', aliases: [], enabled: true }] },
    look: heardWith,
    seen: expect.stringContaining('Лавка'),
  },
  voiceVocabularyEnabled: {
    change: { voiceVocabularyEnabled: false },
    look: heardWith,
    seen: expect.stringMatching(/prompt shop\n/),
  },
  voiceProjectContext: {
    change: { voiceProjectContext: false },
    look: heardWith,
    seen: expect.not.stringContaining('shop'),
  },
  voiceMixedLanguage: {
    change: { voiceMixedLanguage: false },
    look: heardWith,
    seen: expect.stringContaining('-l ru'),
  },
  voiceLang: {
    given: { voiceMixedLanguage: false },
    change: { voiceLang: 'auto' },
    look: heardWith,
    seen: expect.stringContaining('-l auto'),
  },
  voiceWhisperModel: {
    change: { voiceWhisperModel: 'tiny' },
    look: heardWith,
    seen: expect.stringContaining('ggml-tiny.bin'),
  },
  voiceRecognition: {
    change: { voiceRecognition: 'cloud' },
    look: heardInCloud,
    seen: expect.stringMatching(/^deepgram/),
  },
  voiceEconomyMode: {
    given: { voiceRecognition: 'cloud' },
    change: { voiceEconomyMode: true },
    look: heardInCloud,
    seen: expect.stringMatching(/^groq/),
  },
  voiceSmartFormat: {
    given: { voiceRecognition: 'cloud' },
    change: { voiceSmartFormat: false },
    look: heardInCloud,
    seen: expect.stringContaining('smart_format=false'),
  },
  yeltVoiceKey: {
    change: { yeltVoiceKey: 'AIza' },
    look: () => ask('tts:test', ''),
    seen: expect.objectContaining({ ok: true }),
  },
  yeltVoiceModel: {
    given: { yeltVoiceKey: 'AIza' },
    change: { yeltVoiceModel: 'gemini-9' },
    look: () => ask('tts:test', ''),
    seen: { ok: true, audio: expect.objectContaining({ model: 'gemini-9' }) },
  },
  yeltVoiceName: {
    given: { yeltVoiceKey: 'AIza' },
    change: { yeltVoiceName: 'Puck' },
    look: () => ask('tts:test', ''),
    seen: { ok: true, audio: expect.objectContaining({ voice: 'Puck' }) },
  },
  yeltVoiceReply: {
    change: { yeltVoiceReply: false },
    async look() {
      const say = vi.spyOn(part<Voice>('speaker').speaker, 'say')
      say.mockClear()
      main.page.sent.length = 0
      await command('открой терминал', 'voice')
      await until(() => sent<AgentRunEvent>('yelt:event').some(({ phase }) => phase === 'done'))
      return say.mock.calls.length > 0
    },
    seen: false,
  },
  yeltEnabled: {
    change: { yeltEnabled: false },
    look: () => command('подумай, что тут не так'),
    seen: { error: 'не понял команду', code: 'unparsed' },
  },
  yeltEngine: { change: { yeltEngine: 'codex' }, look: thoughtWith, seen: expect.stringMatching(/^codex/) },
  yeltModel: { change: { yeltModel: 'opus' }, look: thoughtWith, seen: expect.stringContaining('--model opus') },
  yeltEffort: { change: { yeltEffort: 'high' }, look: thoughtWith, seen: expect.stringContaining('--effort high') },
  yeltMaxTurns: { change: { yeltMaxTurns: 7 }, look: thoughtWith, seen: expect.stringContaining('--max-turns 7') },
  yeltMode: [
    { change: { yeltMode: 'plan' }, look: thoughtWith, seen: expect.not.stringContaining('mcp-config') },
    {
      change: { yeltMode: 'agent' },
      look: () => command('открой терминал'),
      seen: { plan: expect.objectContaining({ mode: 'agent' }) },
    },
  ],
  yeltMaxPanes: {
    given: { yeltMode: 'plan' },
    change: { yeltMaxPanes: 2 },
    look() {
      const actions = Array(3).fill({ kind: 'createPane', workspaceId: 'w', agent: 'claude' })
      const result = JSON.stringify({ summary: 'Три агента', actions })
      put('bin/claude', `#!/bin/sh\ncat > /dev/null\necho '${JSON.stringify({ type: 'result', result })}'\n`)
      return command('подумай, что тут не так')
    },
    seen: { error: expect.stringContaining('2'), code: 'invalid' },
  },
  yeltAllowDestructive: {
    change: { yeltAllowDestructive: true },
    look: () => command('закрой терминал 1'),
    seen: { plan: expect.objectContaining({ needsConfirm: true }) },
  },
  yeltAllowScreen: {
    change: { yeltAllowScreen: false },
    look: () => toolAnswers('screen_open', { screen: 'canvas' }),
    seen: expect.stringContaining('запрещено'),
  },
  yeltAllowFiles: {
    change: { yeltAllowFiles: false },
    look: () => toolAnswers('files_search', { query: 'x' }),
    seen: expect.stringContaining('запрещено'),
  },
  yeltWorkspacesRoot: {
    change: { yeltWorkspacesRoot: '~/Проекты' },
    async look() {
      await toolAnswers('workspace_create', { name: 'Лавка' })
      return existsSync(join(agents.home, 'Проекты/лавка'))
    },
    seen: true,
  },
  browserMcp: {
    change: { browserMcp: false },
    look: toolsInPane,
    seen: expect.not.arrayContaining(['browser_navigate']),
  },
  hostingMcp: {
    change: { hostingMcp: false },
    look: toolsInPane,
    seen: expect.not.arrayContaining(['hosting_status']),
  },
  phoneMcp: { change: { phoneMcp: false }, look: toolsInPane, seen: expect.not.arrayContaining(['phone_status']) },
  browserAgentLogin: {
    change: { browserAgentLogin: false },
    look: toolsInPane,
    seen: expect.not.arrayContaining(['browser_login']),
  },
  browserHomepage: {
    change: { browserHomepage: 'https://own.example/' },
    look: async () => (await webPane()).load.mock.calls[0],
    seen: ['https://own.example/'],
  },
  browserSearchUrl: {
    change: { browserSearchUrl: 'https://search.example/?q=%s' },
    async look() {
      const view = await webPane()
      table.message(main.page, 'browser:navigate', [{ paneId: 'web', url: 'две кошки' }])
      return until(() => view.load.mock.calls.map(([url]) => url).find((url) => url.includes('%')))
    },
    seen: `https://search.example/?q=${encodeURIComponent('две кошки')}`,
  },
  browserAllowDownloads: {
    change: { browserAllowDownloads: true },
    async look() {
      const view = await webPane()
      desktop.dialogs.answer.path = () => '/saved'
      return view.handlers.download({ name: 'a.pdf', url: 'https://a.example/', done: new Promise(() => {}) } as never)
    },
    seen: '/saved',
  },
  browserSavePasswords: { change: { browserSavePasswords: false }, look: passwordOffered, seen: false },
  browserAutoReveal: {
    change: { browserAutoReveal: false },
    async look() {
      await webPane()
      table.message(main.page, 'browser:setVisible', [{ paneId: 'web', visible: false }])
      const tabs = await part<Browser>('webRules').agents()
      const tab = tabs.openTab('web', 'https://a.example/', { owner: { paneId: PANE } }) ?? ''
      return tabs
        .driverForTab('web', tab)
        ?.screenshot()
        .catch(({ code }) => code)
    },
    seen: 'view_hidden',
  },
  community: {
    change: { community: false },
    look: async () => ((await ask('rt:connect', true)) as RtStatus).state,
    seen: 'off',
  },
  sessionBridge: {
    change: { sessionBridge: { enabled: false } as AppSettings['sessionBridge'] },
    look: () => ask('session:handoff', { conversationId: 'c_00000001', to: 'codex', cwd: agents.project }),
    seen: expect.objectContaining({ error: 'Перенос сессий выключен в настройках.' }),
  },
  agentsDefaultAccess: {
    change: { agentsDefaultAccess: 'read' },
    look: () => ask('agent:create', { name: 'Аня' }),
    seen: expect.objectContaining({ access: 'read' }),
  },
  agentsWriteSkills: {
    change: { agentsWriteSkills: false },
    async look() {
      const { id } = (await ask('agent:create', { name: 'Аня' })) as TeammateAgent
      return part<Teammates>('registry').registry.context(id)
    },
    seen: expect.objectContaining({ agent: expect.objectContaining({ writeSkills: false }) }),
  },
  ptyDaemon: {
    given: { ptyDaemon: false },
    change: { ptyDaemon: true },
    async look() {
      const started = join(agents.home, 'started')
      rmSync(started, { force: true })
      put('daemon.js', `require('node:fs').writeFileSync('${started}', '')`)
      let isOver = false
      const connecting = app.terminals.connectDaemon(agents.home).finally(() => {
        isOver = true
      })
      await until(() => isOver || existsSync(started))
      // It never answers. The search for it must not go on in the folders of the next test.
      vi.advanceTimersByTime(MINUTE)
      await connecting
      return existsSync(started)
    },
    seen: true,
  },
  chatBare: {
    change: { chatBare: true },
    async look() {
      const turns = () => agents.runs('claude').filter(({ args }) => args.includes('-p'))
      const before = turns().length
      await chat('привет')
      return until(() => turns()[before]?.args)
    },
    seen: expect.arrayContaining(['--bare']),
  },
  chatMaxConcurrent: {
    change: { chatMaxConcurrent: 1 },
    async look() {
      const [first, second] = [await chat('думай 60'), await chat('думай 60')]
      await Promise.all([first, second].map(({ id }) => ask('chat:delete', id)))
      return second
    },
    seen: expect.objectContaining({ ok: false, error: expect.stringContaining('уже 1 чат работает') }),
  },
  chatIdleEvictMin: {
    change: { chatIdleEvictMin: 1 },
    async look() {
      main.page.sent.length = 0
      await chat('привет')
      await until(() => sent<ChatEvent>('chat:event').some(({ type }) => type === 'turn.end'))
      await vi.advanceTimersByTimeAsync(3 * MINUTE)
      return JSON.stringify(sent('chat:event'))
    },
    // The chat whose program was ended tells that it rests.
    seen: expect.stringContaining('"type":"status","status":"idle"'),
  },
  routinesEnabled: {
    given: { routinesEnabled: false },
    change: { routinesEnabled: true },
    async look() {
      await step('routines').run()
      const { id: agentId } = (await ask('agent:create', { name: 'Аня' })) as TeammateAgent
      const schedule = { kind: 'interval', everyMin: 5 }
      await ask('routine:save', { agentId, name: 'Утро', instruction: 'привет', schedule })
      vi.advanceTimersByTime(6 * MINUTE)
      desktop.power.emit('resume')
      return ask('routines:list')
    },
    seen: expect.arrayContaining([expect.objectContaining({ runs: [expect.anything()] })]),
  },
  filesShowHidden: {
    change: { filesShowHidden: true },
    look: () => ask('fs:tree', agents.home, ''),
    seen: expect.arrayContaining([expect.objectContaining({ name: '.bash_profile' })]),
  },
}

const rows = Object.values(EFFECTS).flat() as Effect[]

test.each(rows)('$change has its effect at once and after a restart', async ({ given = {}, change, look, seen }) => {
  await ask('settings:save', given)
  expect(await look()).not.toEqual(seen)
  await ask('settings:save', change)
  await expect.poll(look).toEqual(seen)
  await stop()
  await start()
  await expect.poll(look).toEqual(seen)
})
