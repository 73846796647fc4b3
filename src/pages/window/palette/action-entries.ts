import { formatCombo, hotkeyAction, hotkeyFor } from '#pages/kit/hotkeys'
import type { IconName } from '#pages/kit/icons'
import { openFolder } from '#pages/kit/links'
import { runAction } from '#pages/model/actions'
import { type DrawerTab, openSettings, showCodeScreen, useChromeStore, type WorkspaceModal } from '#pages/model/modes'
import { PANE_KINDS, QUICK_KINDS } from '#pages/model/panes'
import type { ActionId, Page } from '#pages/model/parts'
import { isMissing, MISSING_LINE } from '#pages/model/programs'
import { followChange, useStore } from '#pages/model/workspaces'
import { openAgentPane, openBrowserPane, openPane } from '#pages/programs/harness'
import { openProfiles } from '#pages/window/profiles'
import { HARNESS_CAPS, type HarnessId, programCan, programsWith } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import type { Workspace } from '#shared/window/state'
import type { PaletteEntry } from './entry.ts'

interface Row {
  id: string
  label: string
  keywords: string
  icon: IconName
  /** The action whose combination stands at the right. */
  action?: ActionId
  sub?: string
  hint?: string
  color?: string
  /** Absent: what the action does. */
  run?(): void
}

const chrome = () => useChromeStore.getState()

/** In another mode, or behind the settings, the workspace's dialog would wait unseen. */
const dialog = (name: WorkspaceModal) => () => {
  showCodeScreen()
  chrome().setWsModal(name)
}

const ALSO_CALLED: Readonly<Partial<Record<HarnessId, string>>> = { opencode: 'опенкод' }

/** Work on the workspace as it is, without bringing it into view first. */
function workspaceRows(workspace: Workspace, popout: boolean): Row[] {
  const { id, name, root, layoutMode = 'split' } = workspace
  const here = ` в «${name}»`
  return [
    ...programsWith('inMenus').map((program): Row => {
      const { short, icon } = HARNESS_CAPS[program]
      return {
        id: program,
        label: `Запустить ${short} здесь`,
        keywords: `${program} ${ALSO_CALLED[program] ?? ''} агент новый${here}`,
        sub: isMissing(program) ? MISSING_LINE : undefined,
        hint: name,
        icon,
        color: programCan(program, 'ownKind') ? PANE_KINDS[program].color : undefined,
        action: `new-${program}`,
        run: () => openAgentPane(workspace, program),
      }
    }),
    ...QUICK_KINDS.map(
      ({ kind, label, fullLabel, once, keywords, icon, action }): Row => ({
        id: kind,
        label: once ? fullLabel : `Новый ${label.toLowerCase()} здесь`,
        keywords: keywords + here,
        hint: once ? undefined : name,
        icon,
        action,
        run: () => (kind === 'browser' ? openBrowserPane(workspace) : openPane(workspace, kind)),
      }),
    ),
    {
      id: 'worktree',
      label: 'Агент в своей ветке…',
      keywords: 'worktree git ветка параллельно',
      sub: 'git worktree — правки не пересекутся',
      icon: 'branch',
      action: 'worktree',
      run: dialog('worktree'),
    },
    {
      id: 'layout',
      label: layoutMode === 'split' ? 'Раскладка: перейти на холст' : 'Раскладка: перейти на сплиты',
      keywords: 'layout раскладка сплиты холст canvas split',
      icon: 'layout',
      action: 'layout',
      run() {
        useStore.getState().setLayoutMode(id, layoutMode === 'split' ? 'canvas' : 'split')
        followChange(id)
      },
    },
    {
      id: 'popout',
      label: popout ? 'Встроить воркспейс обратно' : 'Воркспейс в отдельное окно',
      keywords: 'popout окно второй монитор',
      icon: popout ? 'dock' : 'popout',
      action: 'popout',
      run: () => void (popout ? yelto.dockWorkspace(id) : yelto.popoutWorkspace(id)),
    },
    {
      id: 'folder',
      label: 'Открыть папку проекта',
      keywords: `explorer finder проводник папка ${root}`,
      sub: root,
      icon: 'folder',
      action: 'folder',
      run: () => void openFolder(root),
    },
    {
      id: 'sound',
      label: 'Звук воркспейса…',
      keywords: 'звук уведомление ding',
      icon: 'sound',
      run: dialog('sound'),
    },
    {
      id: 'bg',
      label: 'Фон воркспейса…',
      keywords: 'фон картинка обои background',
      icon: 'image',
      run: dialog('background'),
    },
    {
      id: 'prompts',
      label: 'Библиотека промптов…',
      keywords: 'prompts заготовки',
      icon: 'prompt',
      action: 'prompts',
      run() {
        showCodeScreen()
        chrome().setPromptsOpen(true)
      },
    },
  ]
}

const drawer = (tab: DrawerTab, label: string, keywords: string): Row => ({
  id: tab,
  label,
  keywords,
  icon: tab,
  action: tab,
  run: () => chrome().setDrawer(tab),
})

const GENERAL: readonly Row[] = [
  {
    id: 'new-ws',
    label: 'Новый воркспейс',
    keywords: 'создать проект папка',
    icon: 'plus',
    action: 'new-workspace',
    run: () => useStore.getState().openNewWorkspace(),
  },
  drawer('memory', 'Память проекта', 'заметки memory'),
  drawer('sessions', 'Сессии', 'история беседы resume claude codex сессии список'),
  drawer('usage', 'Расход токенов', 'usage лимиты стоимость'),
  {
    id: 'cmd',
    label: 'YeltoAgent: команда приложению…',
    keywords: 'YeltoAgent йелт агент командир голос план воркспейс',
    sub: '«новый воркспейс, claude и codex, сравни их на одной задаче»',
    icon: 'compass',
    action: 'command-bar',
  },
  {
    id: 'return',
    label: 'Где я остановился',
    keywords: 'возвращение отходил что изменилось кто ждёт статус агентов обзор',
    sub: 'кто ждёт ответа, кто закончил, кто работает — по всем воркспейсам',
    icon: 'sparkle',
    action: 'return-screen',
  },
]

/** Of the main window only. */
const mainRows = (sidebarHidden: boolean): Row[] => [
  { id: 'dash', label: 'Дашборд', keywords: 'главная проекты', icon: 'home', action: 'dashboard' },
  { id: 'canvas', label: 'Главный холст', keywords: 'сводный экран', icon: 'grid', action: 'canvas' },
  { id: 'lib', label: 'Библиотека скиллов и MCP', keywords: 'library skills mcp', icon: 'book', action: 'library' },
  {
    id: 'hosting',
    label: 'Хостинг: опубликовать проект',
    keywords: 'hosting deploy server vds хостинг сервер публикация',
    icon: 'cloud',
    run() {
      showCodeScreen()
      useStore.getState().openHosting()
    },
  },
  {
    id: 'global-agent',
    label: 'Общий YeltoAgent',
    keywords: 'global agent йелтагент общий чат задачи воркспейсы',
    icon: 'prompt',
    run: () => useStore.getState().openGlobalAgent(),
  },
  {
    id: 'mode-agent',
    label: 'Режим Agent',
    keywords: 'agent агенты напарники режим mode',
    sub: 'агенты-напарники: свои чаты, память и скиллы',
    icon: 'user',
    action: 'mode-agent',
  },
  {
    id: 'mode-code',
    label: 'Режим Code',
    keywords: 'code код терминалы режим mode',
    sub: 'папка проекта: терминалы, браузер, файлы',
    icon: 'layout',
    action: 'mode-code',
  },
  {
    id: 'mode-chat',
    label: 'Режим Chat',
    keywords: 'chat чат тред режим mode',
    sub: 'тред поверх воркспейса, без терминала',
    icon: 'prompt',
    action: 'mode-chat',
  },
  {
    id: 'sidebar',
    label: sidebarHidden ? 'Показать сайдбар' : 'Скрыть сайдбар',
    keywords: 'sidebar боковая панель скрыть показать',
    icon: 'sidebar',
    action: 'sidebar',
  },
  {
    id: 'theme',
    label: 'Переключить тему (светлая ⇄ тёмная)',
    keywords: 'theme тема свет день ночь',
    icon: 'sun',
    action: 'theme',
  },
  {
    id: 'settings',
    label: 'Настройки',
    keywords: 'settings параметры',
    icon: 'gear',
    action: 'settings',
    run: () => openSettings(),
  },
  {
    id: 'profiles',
    label: 'Профили приложения',
    keywords: 'profile профиль аккаунт чистый видео переключить',
    icon: 'user',
    run: openProfiles,
  },
]

export interface ActionContext {
  page: Page
  workspace: Workspace | undefined
  popout: boolean
  sidebarHidden: boolean
  settings: Pick<AppSettings, 'hotkeys' | 'hotkeysEnabled'>
}

export const workspaceActions = (context: ActionContext): PaletteEntry[] =>
  context.workspace ? entriesOf(workspaceRows(context.workspace, context.popout), context) : []

export const generalActions = (context: ActionContext): PaletteEntry[] =>
  entriesOf([...GENERAL, ...(context.popout ? [] : mainRows(context.sidebarHidden))], context)

const entriesOf = (rows: readonly Row[], { page, popout, settings }: ActionContext): PaletteEntry[] =>
  rows.map(({ id, action, hint, run, ...face }) => {
    const hasKey = action && settings.hotkeysEnabled !== false && !(popout && hotkeyAction(action)?.mainOnly)
    const combo = hasKey ? formatCombo(hotkeyFor(settings, action)) : ''
    return {
      ...face,
      id: `act:${id}`,
      section: 'Действия',
      hint: combo || hint,
      run: run ?? (() => action && runAction(page, action)),
    }
  })
