import { type ChangedPlace, type ClaudePaneInfo, claudePanes, liveOnly } from './claude-panes.ts'

/** Makes a running Claude Code read its plugins and skills again. */
const RELOAD_CMD = '/reload-plugins'

export interface ReloadOutcome {
  sent: ClaudePaneInfo[]
  /** Panes that still have to be told to reload. */
  busy: ClaudePaneInfo[]
}

async function reload({ paneId, working }: ClaudePaneInfo): Promise<boolean> {
  if (working) return false
  // The main process looks again: a command typed behind a draft or into a question would do harm.
  return (await yelto.paneCommand(paneId, RELOAD_CMD).catch(() => false)) ?? false
}

export async function reloadPluginsIn(place: ChangedPlace): Promise<ReloadOutcome> {
  const panes = await liveOnly(claudePanes(place))
  const sent = await Promise.all(panes.map(reload))
  return { sent: panes.filter((_, at) => sent[at]), busy: panes.filter((_, at) => !sent[at]) }
}

function sentNote([first, ...more]: readonly ClaudePaneInfo[]): string {
  if (!first) return ''
  return more.length > 0 ? `Терминалов обновлено: ${more.length + 1}.` : `Терминал «${first.title}» перечитал скиллы.`
}

function busyNote(panes: readonly ClaudePaneInfo[]): string {
  const titles = panes.map(({ title }) => `«${title}»`).join(', ')
  if (panes.length > 1) return `Заняты и пропущены: ${titles} — им нужен ${RELOAD_CMD}.`
  return titles && `${titles} сейчас занят — отправьте ${RELOAD_CMD} туда, когда освободится.`
}

/** Empty when there is nothing to tell: nobody holds what was removed. */
export const reloadNote = ({ sent, busy }: ReloadOutcome, kind: 'install' | 'uninstall'): string =>
  [sentNote(sent), busyNote(busy)].filter(Boolean).join(' ') ||
  (kind === 'install' ? 'Открытых терминалов с Claude нет — новый скилл увидят все, кого запустите.' : '')
