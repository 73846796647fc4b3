import type { IconName } from '#pages/kit/icons'
import { inFileManagerLabel, isPopoutWindow } from '#pages/kit/system'
import { openSettings } from '#pages/model/modes'
import { QUICK_KINDS } from '#pages/model/panes'
import type { ActionId, Page } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { HARNESS_CAPS, type HarnessId, programsWith } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { runAction } from './run.ts'

/** An action on the workspace that the title bar can have a button for. */
export interface QuickAction {
  /** In the settings; older than the ids of actions, and in part different. */
  id: string
  action: ActionId
  icon: IconName
  /** On the button; empty for one that shows only its icon. */
  short: string
  /** In menus and settings. */
  label: string
  hint: string
  /** The agent program that it starts. */
  program?: HarnessId
  /** Makes no sense in a window of one workspace. */
  mainOnly?: true
}

const row = (
  action: ActionId,
  icon: IconName,
  short: string,
  label: string,
  hint: string,
  id: string = action,
): QuickAction => ({
  id,
  action,
  icon,
  short,
  label,
  hint,
})

/** An action for each agent program that is offered wherever panes are added. */
export const AGENT_ACTIONS: readonly QuickAction[] = programsWith('inMenus').map((program) => {
  const { icon, short } = HARNESS_CAPS[program]
  const hint = `Запустить ${program} в папке проекта`
  return { ...row(`new-${program}`, icon, short, `Добавить ${short}`, hint, `add-${program}`), program }
})

const PANE_ACTIONS = QUICK_KINDS.map(({ kind, action, icon, label, fullLabel, once, hint }) =>
  row(action, icon, label, once ? fullLabel : `Добавить ${label.toLowerCase()}`, hint, `add-${kind}`),
)

/** Between equally used actions, the automatic bar keeps to this order. */
export const QUICK_ACTIONS: readonly QuickAction[] = [
  ...AGENT_ACTIONS,
  ...PANE_ACTIONS,
  row(
    'worktree',
    'branch',
    'Worktree',
    'Worktree…',
    'Несколько рабочих копий репозитория — по терминалу в каждой ветке',
  ),
  row('layout', 'layout', 'Раскладка', 'Переключить раскладку', 'Сплиты ⇄ холст'),
  row(
    'layout-tile',
    'grid',
    'Поровну',
    'Разложить поровну',
    'Ровная сетка панелей под размер окна (сбрасывает натянутые доли)',
    'tile',
  ),
  row('sessions', 'sessions', 'Сессии', 'Сессии', 'Прошлые беседы этого проекта в Claude Code, Codex и OpenCode'),
  row('memory', 'memory', 'Память', 'Память', 'Панель памяти проекта'),
  row('usage', 'usage', 'Расход', 'Расход токенов', 'Панель расхода токенов и стоимости'),
  row('prompts', 'book', 'Промпты', 'Библиотека промптов', 'Свои заготовки — вставляются в активный терминал'),
  row('sound', 'sound', 'Звук', 'Звук воркспейса', 'Звук, когда терминал этого воркспейса закончил работу'),
  row('background', 'image', 'Фон', 'Фон воркспейса', 'Фон рабочей области именно этого воркспейса'),
  row(
    'command',
    'compass',
    '',
    'YeltoAgent',
    'YeltoAgent управляет приложением: «новый воркспейс, claude и codex на одной задаче»',
  ),
  row('popout', 'popout', 'Окно', 'Отдельное окно', 'Вынести воркспейс в своё окно (или вернуть обратно)'),
  row('folder', 'folder', 'Папка', 'Открыть папку проекта', `Показать корень воркспейса ${inFileManagerLabel()}`),
  { ...row('settings', 'gear', '', 'Настройки', 'Открыть настройки приложения'), mainOnly: true },
]

const DEFAULT_QUICK_BAR: readonly string[] = ['command']
const DEFAULT_AUTO_COUNT = 4

const quickAction = (id: string): QuickAction | undefined => QUICK_ACTIONS.find((action) => action.id === id)

type Counts = Readonly<Record<string, number>>

/** The ids of the actions that the user runs most. */
export function pickAutoQuick(
  counts: Counts,
  count: number,
  available: readonly QuickAction[] = QUICK_ACTIONS,
): string[] {
  const weight = ({ id }: QuickAction) => (Number.isFinite(counts[id]) ? Math.max(0, counts[id]!) : 0)
  return available
    .toSorted((a, b) => weight(b) - weight(a))
    .slice(0, Math.max(0, Math.round(count)))
    .map(({ id }) => id)
}

type BarSettings = Partial<Pick<AppSettings, 'quickBarMode' | 'quickBarItems' | 'quickBarAutoCount' | 'quickBarCounts'>>

/** What the title bar shows, in order. */
export function resolveQuickBar(settings: BarSettings, popout = false): QuickAction[] {
  const available = QUICK_ACTIONS.filter(({ mainOnly }) => !(popout && mainOnly))
  const ids =
    settings.quickBarMode === 'auto'
      ? pickAutoQuick(settings.quickBarCounts ?? {}, settings.quickBarAutoCount ?? DEFAULT_AUTO_COUNT, available)
      : (settings.quickBarItems ?? DEFAULT_QUICK_BAR)
  return [...new Set(ids)].flatMap((id) => available.find((action) => action.id === id) ?? [])
}

/** Counts one run, wherever in the page the user started it. */
export function bumpQuickAction(id: string): void {
  if (!quickAction(id)) return
  const { settings, update } = useSettingsStore.getState()
  const { quickBarCounts } = settings
  update({ quickBarCounts: { ...quickBarCounts, [id]: (quickBarCounts?.[id] ?? 0) + 1 } })
}

/** Runs a quick action on the window's workspace, and counts that. */
export function quickWorkspaceAction(page: Page, id: string): void {
  const action = quickAction(id)?.action
  if (!action) return
  bumpQuickAction(id)
  if (action !== 'settings') runAction(page, action)
  else if (!isPopoutWindow()) openSettings('appearance')
}
