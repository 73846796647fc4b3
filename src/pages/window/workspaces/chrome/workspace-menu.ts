import type { IconName } from '#pages/kit/icons'
import type { MenuEntry, MenuItem } from '#pages/kit/ui'
import { AGENT_ACTIONS, bumpQuickAction, quickWorkspaceAction } from '#pages/model/actions'
import { backgroundName } from '#pages/model/backgrounds'
import { type DrawerTab, openDrawer, useChromeStore } from '#pages/model/modes'
import { QUICK_KINDS } from '#pages/model/panes'
import type { Page } from '#pages/model/parts'
import { soundName } from '#pages/model/sounds'
import { followChange, useStore } from '#pages/model/workspaces'
import { whyPanesShare } from '#pages/project/git'
import type { LayoutMode, Workspace } from '#shared/window/state'

const ADDED: readonly [label: string, icon: IconName, action: string, tooltip: string][] = [
  ...AGENT_ACTIONS.map(({ id, icon, short, hint }) => [short, icon, id, hint] as (typeof ADDED)[number]),
  ...QUICK_KINDS.map(
    ({ kind, icon, fullLabel, hint, menuHint = hint }) =>
      [fullLabel, icon, `add-${kind}`, menuHint] as (typeof ADDED)[number],
  ),
]

const DRAWERS: readonly [label: string, tab: DrawerTab][] = [
  ['Сессии', 'sessions'],
  ['Память', 'memory'],
  ['Расход токенов', 'usage'],
]

function drawerItem([label, tab]: (typeof DRAWERS)[number]): MenuItem {
  const run = () => {
    bumpQuickAction(tab)
    openDrawer(tab)
  }
  return { label, icon: tab, checked: useChromeStore.getState().drawer === tab, run }
}

const OWN_COPIES =
  'Каждое новое окно Claude Code и Codex работает в своей копии проекта, а готовую работу выпускает на прод по очереди: окна не мешают друг другу. Другие агенты работают в общей папке. Действует в проектах под git.'

function parallelItem({ id, root, parallel }: Workspace): MenuItem {
  const obstacle = parallel !== false && whyPanesShare(root)
  return {
    label: 'Окна не мешают друг другу',
    icon: 'branch',
    hint: obstacle ? 'не действует' : undefined,
    tooltip: obstacle ? `Новые окна агентов работают в общей папке: ${obstacle}.\n${OWN_COPIES}` : OWN_COPIES,
    checked: parallel !== false && !obstacle,
    run: () => useStore.getState().setWorkspaceParallel(id, parallel === false),
  }
}

const NO_FOLDER = 'У воркспейса пока нет папки проекта'

/** Every action on a workspace, for the menu in the title bar. */
export function workspaceMenu(page: Page, workspace: Workspace, popout: boolean): MenuEntry[] {
  const quick = (label: string, icon: IconName, action: string, more?: Partial<MenuItem>): MenuItem => ({
    label,
    icon,
    run: () => quickWorkspaceAction(page, action),
    ...more,
  })
  const { id, panes, layoutMode = 'split', sound, background } = workspace
  const layout = (label: string, icon: IconName, mode: LayoutMode): MenuItem => ({
    label,
    icon,
    checked: layoutMode === mode,
    run() {
      useStore.getState().setLayoutMode(id, mode)
      followChange(id)
    },
  })
  return [
    { heading: 'Раскладка' },
    layout('Сплиты', 'layout', 'split'),
    layout('Холст', 'canvas', 'canvas'),
    ...(panes.length > 1
      ? [
          quick('Разложить поровну', 'grid', 'tile', {
            tooltip: 'Ровная сетка под размер окна: панели одного размера, строки одной высоты',
          }),
        ]
      : []),
    'separator',
    { heading: 'Добавить' },
    ...ADDED.map(([label, icon, action, tooltip]) =>
      quick(label, icon, action, { tooltip, disabled: !workspace.root && NO_FOLDER }),
    ),
    quick('Агент в своей ветке…', 'branch', 'worktree', {
      tooltip: 'Несколько рабочих копий репозитория — по терминалу в каждой ветке, параллельно',
    }),
    parallelItem(workspace),
    'separator',
    quick(popout ? 'Встроить обратно' : 'Отдельное окно', popout ? 'dock' : 'popout', 'popout'),
    quick('Открыть папку проекта', 'folder', 'folder', { disabled: !workspace.root && NO_FOLDER }),
    'separator',
    { heading: 'Панели' },
    ...DRAWERS.map(drawerItem),
    quick('Промпты', 'prompt', 'prompts'),
    ...Object.values(page.workspaceFeet).flatMap(({ menuItem }) => menuItem?.(id) ?? []),
    quick('Звук воркспейса', sound === 'off' ? 'sound-off' : 'sound', 'sound', {
      hint: sound ? soundName(sound) : 'наследует',
      tooltip: 'Звук, когда терминал этого воркспейса закончил работу (панель может переопределить)',
    }),
    quick('Фон воркспейса', 'image', 'background', {
      hint: backgroundName(background, []),
      tooltip: 'Фон рабочей области этого воркспейса (встроенные градиенты или своя картинка)',
    }),
    ...(popout
      ? []
      : ([
          'separator',
          quick('Настроить эту панель…', 'gear', 'settings', {
            tooltip: 'Выбрать, какие кнопки стоят в шапке воркспейса',
          }),
        ] as const)),
  ]
}
