import { inFileManagerLabel } from '#pages/kit/system'
import { HARNESS_CAPS, type ProgramWith, programsWith } from '#shared/programs/harness'

/** In the order of the settings page. */
export const HOTKEY_GROUPS = ['Агенты и панели', 'Воркспейсы', 'Навигация', 'Вид', 'Голос'] as const

export interface HotkeyAction<Id = HotkeyActionId> {
  id: Id
  label: string
  hint: string
  group: (typeof HOTKEY_GROUPS)[number]
  /** The default on Windows and Linux. */
  def: string
  /** The default on macOS, where the translated one belongs to the system or is out of reach. */
  macDef?: string
  /** Works only in the main window. */
  mainOnly?: true
  /** "system": a global shortcut with a setting of its own. "hold": push-to-talk, followed key by key. */
  kind?: 'system' | 'hold'
}

/** Opens a pane of an agent program, such as "new-claude". */
type AgentActionId = `new-${ProgramWith<'inMenus'>}`

const AGENT_ROWS = programsWith('inMenus').map((program): HotkeyAction<AgentActionId> => {
  const { short, hotkey = '' } = HARNESS_CAPS[program]
  return {
    id: `new-${program}`,
    label: `Новый ${short}`,
    hint: `Панель с ${program} в папке текущего проекта`,
    group: 'Агенты и панели',
    def: hotkey,
  }
})

const ROWS = [
  {
    id: 'new-shell',
    label: 'Новый терминал',
    hint: 'Чистая оболочка в папке проекта',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+T',
  },
  {
    id: 'new-browser',
    label: 'Браузер воркспейса',
    hint: 'Встроенный браузер проекта (он один — второй раз просто переход в него)',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+B',
  },
  {
    id: 'new-phone',
    label: 'Телефон',
    hint: 'Экран iPhone или Android по проводу или Wi‑Fi: управление мышью и агентами',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+K',
  },
  {
    id: 'worktree',
    label: 'Агент в своей ветке…',
    hint: 'Окно worktree: рабочая копия репозитория под отдельного агента',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+G',
  },
  {
    id: 'pane-next',
    label: 'Следующая панель',
    hint: 'Фокус на следующую панель воркспейса',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+ArrowRight',
  },
  {
    id: 'pane-prev',
    label: 'Предыдущая панель',
    hint: 'Фокус на предыдущую панель воркспейса',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+ArrowLeft',
  },
  {
    id: 'pane-max',
    label: 'Развернуть панель',
    hint: 'Развернуть активную панель на весь воркспейс и обратно',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+Enter',
  },
  {
    id: 'pane-close',
    label: 'Закрыть панель',
    hint: 'Закрывает активную панель вместе с её процессом — как крестик в шапке',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+W',
  },
  {
    id: 'layout',
    label: 'Раскладка: сплиты ⇄ холст',
    hint: 'Переключить раскладку воркспейса',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+R',
  },
  {
    id: 'layout-tile',
    label: 'Разложить панели поровну',
    hint: 'Ровная сетка под размер окна: в сплитах и для окон холста',
    group: 'Агенты и панели',
    def: 'Ctrl+Alt+Shift+R',
  },
  {
    id: 'new-workspace',
    label: 'Новый воркспейс',
    hint: 'Окно создания воркспейса (папка проекта и стартовые панели)',
    group: 'Воркспейсы',
    def: 'Ctrl+Alt+N',
    mainOnly: true,
  },
  {
    id: 'ws-next',
    label: 'Следующий воркспейс',
    hint: 'Перейти к следующему воркспейсу в списке',
    group: 'Воркспейсы',
    def: 'Ctrl+PageDown',
    macDef: 'Alt+Meta+ArrowRight',
    mainOnly: true,
  },
  {
    id: 'ws-prev',
    label: 'Предыдущий воркспейс',
    hint: 'Перейти к предыдущему воркспейсу в списке',
    group: 'Воркспейсы',
    def: 'Ctrl+PageUp',
    macDef: 'Alt+Meta+ArrowLeft',
    mainOnly: true,
  },
  {
    id: 'popout',
    label: 'Воркспейс в отдельное окно',
    hint: 'Вынести воркспейс в своё окно — или вернуть обратно',
    group: 'Воркспейсы',
    def: 'Ctrl+Alt+O',
  },
  {
    id: 'folder',
    label: 'Открыть папку проекта',
    hint: `Показать корень воркспейса ${inFileManagerLabel()}`,
    group: 'Воркспейсы',
    def: 'Ctrl+Alt+E',
  },
  {
    id: 'mode-agent',
    label: 'Режим Agent',
    hint: 'Агенты-напарники: свои чаты, память и скиллы',
    group: 'Навигация',
    def: 'Ctrl+Alt+1',
    mainOnly: true,
  },
  {
    id: 'mode-code',
    label: 'Режим Code',
    hint: 'Папка проекта: терминалы, браузер, файлы',
    group: 'Навигация',
    def: 'Ctrl+Alt+2',
    mainOnly: true,
  },
  {
    id: 'mode-chat',
    label: 'Режим Chat',
    hint: 'Тред поверх воркспейса, без терминала',
    group: 'Навигация',
    def: 'Ctrl+Alt+3',
    mainOnly: true,
  },
  {
    id: 'sidebar',
    label: 'Скрыть / показать сайдбар',
    hint: 'Боковая панель слева — больше места панелям',
    group: 'Навигация',
    def: 'Ctrl+Alt+0',
    mainOnly: true,
  },
  {
    id: 'palette',
    label: 'Палитра команд',
    hint: 'Одно поле: панели, воркспейсы, промпты и действия',
    group: 'Навигация',
    def: 'Ctrl+K',
  },
  {
    id: 'command-bar',
    label: 'Общий YeltoAgent',
    hint: 'Открыть чат с агентом, который распределяет задачи между воркспейсами',
    group: 'Навигация',
    def: 'Ctrl+Shift+K',
  },
  {
    id: 'attention',
    label: 'К агенту, который ждёт',
    hint: 'Перейти к первой панели из «Ждут вас» (нет таких — откроется палитра)',
    group: 'Навигация',
    def: 'Ctrl+Alt+A',
  },
  {
    id: 'return-screen',
    label: 'Где я остановился',
    hint: 'Экран возвращения: кто ждёт ответа, кто закончил без вас, кто работает — по всем воркспейсам',
    group: 'Навигация',
    def: 'Ctrl+Alt+I',
  },
  {
    id: 'dashboard',
    label: 'Дашборд',
    hint: 'Стартовый экран со списком проектов',
    group: 'Навигация',
    def: 'Ctrl+Alt+H',
    mainOnly: true,
  },
  {
    id: 'canvas',
    label: 'Главный холст',
    hint: 'Сводный экран с панелями из разных воркспейсов',
    group: 'Навигация',
    def: 'Ctrl+Alt+V',
    mainOnly: true,
  },
  {
    id: 'library',
    label: 'Библиотека скиллов и MCP',
    hint: 'Каталог скиллов, плагинов и MCP-серверов',
    group: 'Навигация',
    def: 'Ctrl+Alt+L',
    mainOnly: true,
  },
  {
    id: 'memory',
    label: 'Память проекта',
    hint: 'Правый ящик с памятью проекта',
    group: 'Навигация',
    def: 'Ctrl+Alt+M',
  },
  {
    id: 'sessions',
    label: 'Сессии',
    hint: 'Правый ящик с прошлыми беседами Claude Code, Codex и OpenCode',
    group: 'Навигация',
    def: 'Ctrl+Alt+S',
  },
  {
    id: 'usage',
    label: 'Расход токенов',
    hint: 'Правый ящик с расходом и стоимостью',
    group: 'Навигация',
    def: 'Ctrl+Alt+U',
  },
  {
    id: 'prompts',
    label: 'Библиотека промптов',
    hint: 'Свои заготовки — вставляются в активную панель',
    group: 'Навигация',
    def: 'Ctrl+Alt+P',
  },
  {
    id: 'settings',
    label: 'Настройки',
    hint: 'Окно настроек приложения',
    group: 'Навигация',
    def: 'Ctrl+,',
    mainOnly: true,
  },
  {
    id: 'theme',
    label: 'Светлая ⇄ тёмная тема',
    hint: 'Переключить тему приложения и терминалов',
    group: 'Вид',
    def: 'Ctrl+Alt+D',
  },
  { id: 'font-bigger', label: 'Крупнее шрифт терминала', hint: 'Шаг +1 px (максимум 32)', group: 'Вид', def: 'Ctrl+=' },
  { id: 'font-smaller', label: 'Мельче шрифт терминала', hint: 'Шаг −1 px (минимум 8)', group: 'Вид', def: 'Ctrl+-' },
  { id: 'font-reset', label: 'Размер шрифта по умолчанию', hint: 'Вернуть 13 px', group: 'Вид', def: 'Ctrl+0' },
  {
    id: 'shot',
    label: 'Снимок области экрана',
    hint: 'Глобальный хоткей: работает, даже когда YeltoCode не в фокусе',
    group: 'Вид',
    def: 'Ctrl+Shift+4',
    macDef: 'Alt+Shift+4',
    kind: 'system',
  },
  {
    id: 'voice-ptt',
    label: 'Говорить (зажать и держать)',
    hint: 'Пока держите, приложение слушает; отпустите — наговоренное встанет в активную панель',
    group: 'Голос',
    def: 'Ctrl+Alt+Space',
    macDef: 'Ctrl+Shift+Space',
    kind: 'hold',
  },
] as const satisfies readonly HotkeyAction<string>[]

type Row = (typeof ROWS)[number]
type HotkeyActionId = Row['id'] | AgentActionId
/** Actions that a press of their keys just runs. */
export type PageActionId = Exclude<Row, { kind: string }>['id'] | AgentActionId

/** Of two actions with the same combination, the earlier one runs. */
export const HOTKEY_ACTIONS: readonly HotkeyAction[] = [...AGENT_ROWS, ...ROWS]

const BY_ID = new Map<string, HotkeyAction>(HOTKEY_ACTIONS.map((action) => [action.id, action]))

export const hotkeyAction = (id: string): HotkeyAction | undefined => BY_ID.get(id)
