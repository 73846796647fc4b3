import type { IconName } from '#pages/kit/icons'
import type { ActionId } from '#pages/model/parts'
import { HARNESS_CAPS, type HarnessId, harnessOf, programsWith } from '#shared/programs/harness'
import type { Pane, PaneKind } from '#shared/window/state'

/** How panes of a kind are shown, and what is said of them wherever one can be added. */
interface KindRow {
  label: string
  /** In menus, where the label alone says too little. */
  fullLabel?: string
  icon: IconName
  color: string
  /** Holds no conversation: such panes are neither dragged nor dropped on. */
  fixed?: true
  /** Draws one bar for itself and the frame. */
  ownBar?: true
  /** Shown by a native view above the page, which no animation of the page can move. */
  native?: true
  /** A workspace has only one: asked for again, it comes into view. */
  once?: true
  /** In the list of the "+" button: lower numbers stand higher, and the line is below the name. */
  listed?: { order: number; line: string }
  /** The tooltip of its card on the launch screen. */
  card?: string
  /** For kinds with a key of their own, which title bar, workspace menu and palette offer too. */
  quick?: {
    action: ActionId
    hint: string
    /** In the workspace menu, where that differs. */
    menuHint?: string
    /** What the palette finds it by. */
    keywords: string
  }
}

const row = (label: string, icon: IconName, color: string, more?: Partial<KindRow>): KindRow => ({
  label,
  icon,
  color,
  ...more,
})

/** In the order in which they are offered. What is said of agents comes from the table of their programs. */
export const PANE_KINDS: Readonly<Record<PaneKind, KindRow>> = {
  claude: row(HARNESS_CAPS.claude.short, 'claude', 'var(--claude)'),
  codex: row(HARNESS_CAPS.codex.short, 'codex', 'var(--codex)'),
  shell: row('Терминал', 'terminal', 'var(--ink-2)', {
    listed: { order: 1, line: 'чистый shell в папке проекта' },
    card: 'Чистый shell в папке проекта',
    quick: {
      action: 'new-shell',
      hint: 'Чистая оболочка в папке проекта',
      keywords: 'shell powershell zsh bash терминал',
    },
  }),
  custom: row('Терминал', 'terminal', 'var(--ink-2)'),
  browser: row('Браузер', 'browser', 'var(--accent-2)', {
    fullLabel: 'Браузер воркспейса',
    fixed: true,
    ownBar: true,
    native: true,
    once: true,
    listed: { order: 5, line: 'свои логины, один на воркспейс' },
    card: 'Встроенный браузер проекта: свои логины, один на воркспейс',
    quick: {
      action: 'new-browser',
      hint: 'Встроенный браузер проекта: свои логины, отдельный профиль. Один на воркспейс.',
      menuHint:
        'Встроенный браузер проекта: свои логины, отдельный профиль. Один на воркспейс — второй раз кнопка просто переходит в него.',
      keywords: 'browser встроенный браузер',
    },
  }),
  files: row('Файлы', 'file', 'var(--ink-2)', {
    listed: { order: 2, line: 'дерево проекта и редактор' },
    card: 'Файлы проекта и редактор',
  }),
  media: row('Медиа', 'image', 'var(--accent-2)', {
    fixed: true,
    once: true,
    listed: { order: 4, line: 'картинки, видео, звук и PDF' },
  }),
  phone: row('Телефон', 'phone', 'var(--accent-2)', {
    fixed: true,
    once: true,
    listed: { order: 6, line: 'iPhone или Android: мышь и агенты' },
    card: 'Экран iPhone или Android: мышь и агенты',
    quick: {
      action: 'new-phone',
      hint: 'Экран iPhone или Android: управление мышью, агенты ведут его сами',
      menuHint: 'Экран iPhone или Android по проводу или Wi‑Fi: мышь и агенты',
      keywords: 'phone iphone android телефон айфон андроид смартфон экран',
    },
  }),
  community: row('Чат и игры', 'send', 'var(--accent-2)', {
    fixed: true,
    once: true,
    listed: { order: 3, line: 'окном в воркспейс · 📌 закрепить справа' },
  }),
}

/** For the places that offer panes. A custom one would need a command first. */
export const OFFERED_KINDS = (Object.keys(PANE_KINDS) as PaneKind[])
  .filter((kind) => kind !== 'custom')
  .map((kind) => {
    const { label, fullLabel = label, ...more } = PANE_KINDS[kind]
    return { kind, label, fullLabel, ...more }
  })

/** The kinds of pane with a key of their own. */
export const QUICK_KINDS = OFFERED_KINDS.flatMap(({ quick, ...kind }) => (quick ? [{ ...kind, ...quick }] : []))

/** A custom pane that runs one of these programs is shown as a kind of its own. */
const PROGRAM_KINDS = new Map<HarnessId | undefined, KindRow>(
  programsWith('inMenus').map((id) => [id, row(HARNESS_CAPS[id].short, HARNESS_CAPS[id].icon, 'var(--ink-2)')]),
)

/** How the pane is shown wherever panes are named. One that a newer version made keeps its place until that is back. */
export const kindOf = (pane: Pane): KindRow =>
  (pane.agent === 'custom' && PROGRAM_KINDS.get(harnessOf(pane))) ||
  (PANE_KINDS[pane.agent] ?? row(pane.agent, 'grid', 'var(--ink-2)', { fixed: true }))

/** Whether the pane draws one bar for itself and the frame around it. */
export const hasOwnBar = (pane: Pane): boolean => kindOf(pane).ownBar === true

export const isNative = (pane: Pane): boolean => kindOf(pane).native === true
