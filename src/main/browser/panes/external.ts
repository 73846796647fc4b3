import type { Dialogs } from '#desktop'
import type { Opener } from '#main/window/shell'
import { noteForAgent } from './agents/notes.ts'
import { type BrowserPaneRecord, humanFacing, type TabPlace } from './records.ts'

const EXTERNAL_PROMPT_GAP_MS = 5000
const LINK_LENGTH = 200

/** In the form that follows "открыть". */
const EXTERNAL_APPS = new Map([
  ['mailto', 'почтовую программу'],
  ['tg', 'Telegram'],
  ['tel', 'приложение для звонков'],
  ['zoommtg', 'Zoom'],
  ['msteams', 'Microsoft Teams'],
  ['vscode', 'VS Code'],
])

const urlScheme = (url: string) => /^([a-z][a-z\d+.-]*):/i.exec(url)?.[1]?.toLowerCase() ?? ''

export const externalAppFor = (url: string): string | undefined => EXTERNAL_APPS.get(urlScheme(url))

export const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).host : '')

/** The user may be typing when a page asks by itself: his keys answer nothing, and the main button is the harmless one. */
export const unlessAsked = (asked: boolean | undefined, harmless: number) =>
  asked ? {} : { careful: true as const, defaultButton: harmless }

export interface ExternalDeps {
  dialogs: Dialogs
  system: Pick<Opener, 'openAddress'>
  showNotice(pane: BrowserPaneRecord, text: string): void
}

/** A page never opens another application itself: we do it for the page, after the human has agreed. */
export function createExternalRequests({ dialogs, system, showNotice }: ExternalDeps, place: TabPlace) {
  const { pane, tab } = place
  let quietUntil = 0

  return async function onExternalRequest(url: string, asked: boolean): Promise<void> {
    const name = externalAppFor(url)
    const { owner } = pane
    const tell = (text: string) => showNotice(pane, `Сайт хотел открыть ${text}`)
    const label = name ?? `${urlScheme(url).slice(0, 40) || 'неизвестная'}:-ссылка`
    if (!name || !humanFacing(place)) {
      const blocked = `(${label}) — заблокировано`
      noteForAgent(tab, `страница попыталась открыть внешнее приложение ${blocked}; это делает только человек`)
      return name
        ? tell(`${name} — из фоновой вкладки и вкладки агента внешние приложения не открываются.`)
        : tell(`внешнее приложение ${blocked}.`)
    }
    if (Date.now() < quietUntil) return
    quietUntil = Number.POSITIVE_INFINITY
    try {
      if (!owner?.isFocused()) return tell(`${name} — откройте ссылку кликом ещё раз.`)
      const detail = `${`Сайт ${hostOf(tab.url)}`.trim()} хочет открыть ссылку ${url.slice(0, LINK_LENGTH)}`
      const box = { title: 'YeltoCode', message: `Открыть ${name}?`, detail, buttons: ['Открыть', 'Отмена'] }
      const answer = await dialogs.message({ type: 'question', ...box, ...unlessAsked(asked, 1) }, owner)
      if (answer === 0) system.openAddress(url)
    } catch (error) {
      console.error('[browser] внешнее приложение не открылось:', error)
    } finally {
      quietUntil = Date.now() + EXTERNAL_PROMPT_GAP_MS
    }
  }
}
