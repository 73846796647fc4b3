import { text } from '#shared/base'
import type { CountedEvent } from '#shared/online/statistics'
import { markActive } from './activity.ts'
import { agentExited, agentLaunched, countInput, countOf, type Rule, type Running, typed } from './pane-rules.ts'
import { Tally } from './tally.ts'
import type { UserStats } from './user-stats.ts'

const counts =
  (key: string): Rule =>
  (tally) =>
    tally.inc(key)

/** Notes one of the steps that make a newcomer's tour. */
const tried = (tally: Tally, step: string) => tally.addSet('onboarding_events_seen', step)
const touched = (tally: Tally, setting: string) => tally.addSet('claude_setting_keys_touched', setting)

/** The flags stay for good: the choices of a combination need not be in force together. */
function choseExtreme(tally: Tally, counter: string, flag: string): void {
  tally.inc(counter)
  tally.set(flag, 1)
  if (!tally.num('__flag_opus1m') || !tally.num('__flag_xhigh')) return
  tally.once('claude_opus1m_xhigh_combo')
  if (tally.num('__flag_bypass')) tally.once('claude_god_mode_combo')
}

const RULES: Readonly<Record<CountedEvent, Rule>> = {
  app_started: markActive,
  typed,
  agent_launched: agentLaunched,
  agent_exited: agentExited,

  workspace_created(tally) {
    tally.inc('workspace_created')
    tally.firstTs('first_workspace_ts')
    tally.inc('workspaces_current_total')
    tried(tally, 'workspace_created')
  },
  workspace_removed(tally) {
    tally.inc('workspace_removed_total')
    if (tally.num('workspaces_current_total') > 0) tally.inc('workspaces_current_total', -1)
  },
  workspace_unarchived: counts('archive_unarchive_immediate'),
  workspace_activated(tally, { id }) {
    tally.bumpDaily('workspaces_activated_daily')
    if (text(id)) tally.addSet('workspaces_activated_unique', text(id))
  },
  rename(tally) {
    tally.inc('rename_count')
    tried(tally, 'rename')
  },
  claude_session_resumed: counts('claude_session_resumed_count'),
  pane_added: counts('pane_added_total'),
  pane_removed(tally, { agent }) {
    tally.inc('pane_removed_total')
    if (agent === 'shell') tally.inc('shell_opened_then_closed_count')
  },
  pane_activated: counts('pane_activated_count'),

  layout_mode(tally, { mode }) {
    tally.addSet('layout_modes_seen', text(mode))
    if (mode === 'split') tally.firstTs('layout_split_first')
  },
  main_canvas_opened: counts('main_canvas_opened'),
  main_canvas_import(tally, { size }) {
    tally.inc('main_canvas_import_count')
    tally.setMax('main_canvas_size_max', size)
  },
  main_canvas_tile_equally(tally, payload) {
    const items = countOf(payload.items)
    tally.inc('tile_equally_count')
    tally.setMax('tile_equally_items_max', items)
    tally.bumpDayStreak('tile_equally_days_set', 'tile_equally_day_streak')
    if (items === 1) tally.inc('tile_equally_single_count')
    if (items >= 4) tally.inc('grand_multitask_day')
    tried(tally, 'tile_equally')
  },
  main_item_geom_changed: counts('tile_then_drag_count'),
  workspace_popout(tally, { count }) {
    tally.inc('workspace_popout_count')
    tally.setMax('popped_out_max', count)
  },
  workspace_dock: counts('quick_dock_after_popout_count'),
  fullscreen_toggled(tally, { canvasLen }) {
    if (countOf(canvasLen) > 0) tally.inc('fullscreen_canvas_combo')
  },

  open_path_explorer(tally) {
    tally.inc('open_path_count')
    tried(tally, 'open_path')
  },
  folder_picked(tally, { cancelled }) {
    if (cancelled === true) tally.inc('folder_pick_cancelled')
  },
  memory_panel_toggled(tally) {
    tally.inc('memory_panel_count')
    tally.addSet('side_panels_seen', 'memory')
  },
  sessions_panel_toggled: (tally) => tally.addSet('side_panels_seen', 'sessions'),
  usage_panel_toggled: (tally) => tally.addSet('side_panels_seen', 'usage'),
  prompt_library_insert(tally, { len }) {
    tally.inc('prompt_library_insert')
    if (countOf(len) > 0) countInput(tally, countOf(len))
    tried(tally, 'prompt')
  },
  voice_dictation_started(tally) {
    tally.inc('voice_dictation_started')
    tried(tally, 'voice')
  },
  voice_dictation_injected(tally, { len }) {
    tally.inc('voice_dictation_injected_count')
    tally.inc('voice_chars_total', countOf(len))
    tally.setMax('voice_injected_len_max', countOf(len))
    tally.inc('injected_over_typed_daily')
  },

  claude_model_changed(tally, { model }) {
    tally.addSet('claude_models_unique', text(model))
    touched(tally, 'model')
    if (/1m/i.test(text(model))) choseExtreme(tally, 'claude_model_opus1m_selected', '__flag_opus1m')
  },
  claude_effort_changed(tally, { effort }) {
    touched(tally, 'effort')
    if (effort === 'xhigh') choseExtreme(tally, 'claude_effort_xhigh_selected', '__flag_xhigh')
  },
  claude_permission_mode_changed(tally, { mode }) {
    tally.addSet('claude_permission_modes_unique', text(mode))
    touched(tally, 'permission')
    if (mode === 'bypassPermissions') choseExtreme(tally, 'claude_permission_bypass_selected', '__flag_bypass')
  },
  claude_theme_changed(tally, { theme }) {
    tally.addSet('claude_themes_unique', text(theme))
    touched(tally, 'theme')
  },
  app_theme_changed(tally, { theme }) {
    tally.inc('app_theme_changed_count')
    tally.addSet('app_themes_unique', text(theme))
  },
  renderer_changed(tally, { renderer }) {
    if (renderer === 'canvas' || renderer === 'webgl') tally.inc('gpu_renderer_selected')
  },
}

export interface ReportedEvent {
  name: string
  payload: Record<string, unknown>
  /** Counts where the payload names no time. */
  arrived: number
}

/** A name without a rule changes nothing. */
export function applyEvent(user: UserStats, { name, payload, arrived }: ReportedEvent, running: Running): void {
  if (!Object.hasOwn(RULES, name)) return
  const { ts } = payload
  const t = typeof ts === 'number' && !Number.isNaN(new Date(ts).getTime()) ? ts : arrived
  RULES[name as CountedEvent](new Tally(user, t), payload, running)
}
