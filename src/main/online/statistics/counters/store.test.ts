import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { ACHIEVEMENTS } from '../achievements/table.ts'
import { loadStats, type StatsStore } from './store.ts'

const MINUTE = 60_000
/** Local time; 1 June 2026 is a Monday. */
const june = (day: number, hour = 12, minute = 0) => new Date(2026, 5, day, hour, minute).getTime()

type Event = [name: string, payload?: Record<string, unknown>]

let folder: string
let file: string
let store: StatsStore
let announced: string[][]

async function load() {
  announced = []
  store = await loadStats(file, (rows) => announced.push(rows.map(({ id }) => id)))
}
function record(...events: Event[]) {
  for (const [name, payload = {}] of events) store.recordEvent(name, payload, Date.now())
}
async function stored(user = '__anon__') {
  await store.flush()
  return JSON.parse(readFileSync(file, 'utf8')).byUser[user]
}

const at = (ts: number): Event => ['app_started', { ts }]
const launch = (agent: string, paneId = agent, ts = june(1)): Event => ['agent_launched', { agent, paneId, ts }]
const enters = (count: number, ts: number): Event => ['typed', { chars: 0, enters: count, ts }]

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: june(1) })
  folder = mkdtempSync(join(tmpdir(), 'stats-'))
  file = join(folder, 'stats.json')
  await load()
})
afterEach(async () => {
  await store.flush()
  vi.useRealTimers()
  vi.restoreAllMocks()
  removeFolder(folder)
})

test.each<[string, Event[], Record<string, number | undefined>]>([
  [
    '30 minutes continue a session',
    [at(june(1)), at(june(1, 12, 30))],
    { sessions_total: 1, total_active_minutes: 30 },
  ],
  [
    'a moment more ends it',
    [at(june(1)), at(june(1, 12, 30) + 1)],
    { sessions_total: 2, total_active_minutes: undefined },
  ],
  [
    'a day off breaks the streak',
    [1, 2, 4].map((day) => at(june(day))),
    { active_day_streak: 1, active_day_streak_max: 2, longest_absence_days: 1, active_days_total: 3 },
  ],
  ['a new year does not', [at(+new Date(2025, 11, 31, 23)), at(+new Date(2026, 0, 1, 1))], { active_day_streak: 2 }],
  [
    'weekends count when whole',
    [6, 7, 14, 20, 21].map((day) => at(june(day))),
    { weekend_pair_completed: 2, weekend_streak: 2 },
  ],
  ['typing nothing is no activity', [['typed', { chars: -5, enters: 'x' }]], { first_login_ts: undefined }],
  ['a time that is none is replaced', [at(1e30)], { last_active_ts: june(1) }],
  [
    'a third pane beside both agents',
    [launch('claude'), launch('codex'), launch('constructor')],
    { multi_agent_concurrent_count: 2, triple_agent_concurrent: 1, concurrent_panes_max: 3, shell_launch_count: 1 },
  ],
  [
    'a pane that ended runs no more',
    [
      launch('claude'),
      ['agent_exited', { paneId: 'claude', ts: june(1, 14) }],
      ['agent_exited', { paneId: 'old' }],
      launch('codex'),
    ],
    { claude_pane_lifetime_max_minutes: 120, concurrent_panes_max: 1, multi_agent_concurrent_count: undefined },
  ],
  ['Codex in a row', ['codex', 'claude', 'codex', 'codex'].map((agent) => launch(agent)), { codex_loyalist: 2 }],
  [
    'Enter presses within a minute',
    [enters(10, june(1)), enters(12, june(1) + MINUTE - 1), enters(9, june(1) + MINUTE)],
    { commands_per_minute_max: 22 },
  ],
  [
    'no workspace is removed twice',
    [['workspace_removed']],
    { workspace_removed_total: 1, workspaces_current_total: undefined },
  ],
  [
    'choices combine in any order',
    [
      ['claude_permission_mode_changed', { mode: 'bypassPermissions' }],
      ['claude_effort_changed', { effort: 'xhigh' }],
      ['claude_model_changed', { model: 'opus[1M]' }],
    ],
    { claude_god_mode_combo: 1, claude_opus1m_xhigh_combo: 1 },
  ],
])('%s', async (_, events, numbers) => {
  record(...events)
  const { nums } = await stored()
  expect(Object.fromEntries(Object.keys(numbers).map((key) => [key, nums[key]]))).toEqual(numbers)
})

test('every achievement can be reached by events alone, and is announced once', () => {
  const many = 1_000_000
  const plain = `workspace_created workspace_removed workspace_unarchived rename claude_session_resumed pane_added
    pane_activated pane_activated main_canvas_opened main_item_geom_changed workspace_dock open_path_explorer
    memory_panel_toggled sessions_panel_toggled usage_panel_toggled prompt_library_insert voice_dictation_started`
  record(at(june(-40)))
  for (let day = 1; day <= 370; day++) {
    vi.setSystemTime(june(day, day % 24))
    const kinds = day % 30 === 0 ? Array(50).fill('codex') : ['codex', 'shell', ...Array(12).fill('claude')]
    record(
      ...plain.split(/\s+/).map((name): Event => [name]),
      ...['claude', ...kinds].map((agent, pane) => launch(agent, `p${pane}`, Date.now())),
      ['agent_exited', { paneId: 'p0', ts: Date.now() + 800 * MINUTE }],
      ...[2, 6].map((hour): Event => ['typed', { chars: many, enters: many, agent: 'claude', ts: june(day, hour) }]),
      ...Array.from({ length: 5 }, (): Event => ['workspace_activated', { id: `w${day}` }]),
      ['pane_removed', { agent: 'shell' }],
      ['layout_mode', { mode: day % 2 ? 'split' : 'canvas' }],
      ['main_canvas_import', { size: day }],
      ['main_canvas_tile_equally', { items: day }],
      ['workspace_popout', { count: day }],
      ['fullscreen_toggled', { canvasLen: day }],
      ['folder_picked', { cancelled: true }],
      ['voice_dictation_injected', { len: day }],
      ['claude_model_changed', { model: `${day}m` }],
      ['claude_effort_changed', { effort: 'xhigh' }],
      ['claude_permission_mode_changed', { mode: day % 2 ? 'bypassPermissions' : day }],
      ['claude_theme_changed', { theme: day }],
      ['app_theme_changed', { theme: day }],
      ['renderer_changed', { renderer: 'webgl' }],
    )
  }
  expect(announced.flat().sort()).toEqual(ACHIEVEMENTS.map(({ id }) => id).sort())
  expect(store.getStatsSnapshot()).toMatchObject({ unlockedCount: 137, total: 137 })
})

test('an event without a rule unlocks what came with time', () => {
  record(['workspace_created'])
  vi.setSystemTime(Date.now() + 7 * 24 * 60 * MINUTE)
  record(['constructor'])
  expect(announced).toEqual([['first-workspace'], ['anniversary-week']])
})

test('the cards round halves up and give ties to the first', async () => {
  const hist = { agent_launch_by_type: { codex: 3, claude: 3 }, agent_launch_by_weekday: { 5: 2, 1: 2 } }
  const nums = { total_active_minutes: 125, sessions_total: 2, command_count: 'many' }
  writeFileSync(file, JSON.stringify({ byUser: { __anon__: { nums, hist, sets: 5 } } }))
  await load()
  expect(store.getStatsSnapshot().display).toMatchObject({
    total_hours: 2.1,
    avg_session_min: 63,
    commands: 0,
    favorite_agent: 'Codex',
    busiest_weekday: 'Пн',
  })
})

test('saves after a quiet moment by itself', async () => {
  record(['rename'])
  vi.advanceTimersByTime(700)
  vi.useRealTimers()
  await vi.waitUntil(() => existsSync(file))
})

test('after a damaged file its backup counts, or all begins anew beside its copy', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  writeFileSync(file, '{"byUser": {')
  await load()
  record(['rename'])
  expect((await stored()).nums.rename_count).toBe(1)
  const kept = readdirSync(dirname(file)).find((name) => name.includes('.broken-'))
  expect(readFileSync(join(dirname(file), kept!), 'utf8')).toBe('{"byUser": {')

  writeFileSync(file, '{"byUser": {')
  writeFileSync(`${file}.bak`, JSON.stringify({ byUser: { __anon__: { nums: { rename_count: 4 } } } }))
  await load()
  record(['rename'])
  expect((await stored()).nums.rename_count).toBe(5)
})

test('a file that cannot be read now is not written over by what its backup had', async () => {
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  mkdirSync(file)
  writeFileSync(`${file}.bak`, JSON.stringify({ byUser: { __anon__: { nums: { rename_count: 4 } } } }))
  await load()
  rmSync(file, { recursive: true })
  writeFileSync(file, 'readable again')
  record(['rename'])
  await store.flush()
  expect(readFileSync(file, 'utf8')).toBe('readable again')
})

test('who signs in takes over what the guest did, once', async () => {
  store.onAccountChanged('anna')
  record(enters(5, june(3)))
  store.onAccountChanged(undefined)
  record(enters(3, june(2)), ['rename'])
  store.onAccountChanged(' Anna ')
  store.onAccountChanged('ANNA')
  expect(await stored('anna')).toMatchObject({
    nums: { command_count: 8, pty_lines_daily_max: 5, first_login_ts: june(2) },
    sets: { active_days_set: ['2026-06-03', '2026-06-02'] },
    daily: { pty_lines_daily: { '2026-06-02': 3, '2026-06-03': 5 } },
    unlocked: ['first-login', 'first-enter', 'renamer'],
  })
  store.onAccountChanged(undefined)
  expect(store.getStatsSnapshot()).toMatchObject({ guest: true, unlockedCount: 0 })
})
