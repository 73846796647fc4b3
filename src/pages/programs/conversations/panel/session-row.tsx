import { memo, useEffect, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { type Anchor, askUser, Button, IconButton, tip } from '#pages/kit/ui'
import { fmtSize } from '#shared/base'
import { type SessionListRow, sessionWhen } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { ElsewhereQuestion } from '../open/elsewhere-question.tsx'
import type { Asking, OpenActions } from '../open/use-opening.ts'
import { handoffTargets, PROVIDERS, providerLabel } from '../programs.ts'
import { fullWhen, launchOf, linksTitle } from '../rows.ts'
import { useSessionStore } from '../store/store.ts'
import { Highlight } from './search.tsx'

/** An open that takes longer shows its time and can be cancelled. */
const SLOW_OPEN_MS = 1500
const TICK_MS = 500

interface SessionRowProps {
  row: SessionListRow
  /** The age of its last message. */
  when: string
  two: boolean
  /** A pane of this workspace holds it. */
  open: boolean
  /** When the open that is under way began. */
  openingAt?: number
  selected: boolean
  showCwd: boolean
  words: readonly string[]
  asking?: Asking
  actions: OpenActions
  onMenu(menu: { row: SessionListRow; at: Anchor }): void
}

function rowTitle(row: SessionListRow): string {
  const { title, preview, lastLaunch, size, cwd } = row
  const launched = lastLaunch ? ` (последний запуск ${fullWhen(lastLaunch.at)})` : ''
  return [
    title,
    ...(preview && preview !== title ? ['', `Первая реплика: ${preview}`] : []),
    '',
    `Откроется в ${providerLabel(launchOf(row))}${launched}`,
    `Последняя реплика: ${fullWhen(sessionWhen(row))}${size > 0 ? ` · ${fmtSize(size)}` : ''}`,
    ...(cwd ? [cwd] : []),
  ].join('\n')
}

function useElapsed(since: number | undefined): number {
  const [now, setNow] = useState(0)
  useEffect(() => {
    if (!since) return
    const ticker = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(ticker)
  }, [since])
  return since ? now - since : 0
}

export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { row, two, open, openingAt, selected, words, asking, actions, onMenu } = props
  const busy = useSessionStore(({ busyIds }) => row.conversationId in busyIds)
  const elapsed = useElapsed(openingAt)
  const slow = elapsed > SLOW_OPEN_MS
  const { icon, color } = PROVIDERS[launchOf(row)]

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu has a button too; this one works also on a disabled row
    <div
      className="session-row"
      data-selected={selected || undefined}
      onContextMenu={(event) => {
        event.preventDefault()
        onMenu({ row, at: { x: event.clientX, y: event.clientY } })
      }}
    >
      <button
        type="button"
        className="session-main"
        disabled={busy && !openingAt}
        aria-busy={!!openingAt}
        onClick={() => void actions.open(row)}
        {...tip(rowTitle(row))}
      >
        <span className="session-tile" data-open={open || undefined} style={{ color }}>
          <Icon name={icon} />
        </span>
        <span className="session-title" data-two={two || undefined}>
          {row.forkedFrom && (
            <span className="session-fork" {...tip('Ветка после расхождения')}>
              <Icon name="branch" size={12} />
            </span>
          )}
          <Highlight text={row.title} words={words} />
        </span>
        {openingAt ? (
          <span className="session-facts" role="status">
            {slow ? `Ищу историю… ${Math.round(elapsed / 1000)} с` : 'Открываю…'}
          </span>
        ) : (
          <Facts {...props} />
        )}
      </button>
      {slow && (
        <Button
          size="small"
          className="session-cancel"
          onClick={() => actions.cancelOpen(row)}
          {...tip('Перестать ждать: панель не откроется')}
        >
          Отменить
        </Button>
      )}
      {!openingAt && !asking && <QuickButtons {...props} busy={busy} />}
      {asking && <ElsewhereQuestion row={row} asking={asking} actions={actions} />}
    </div>
  )
})

/** An agent's copy and its branch have names that tell the user nothing. */
const projectName = (folder: string): string => baseName(folder.replace(/-worktrees[\\/].*/, ''))
const OF_COPY = /^yelto\/pane-/

function Facts({ row, when, open, showCwd }: SessionRowProps) {
  const { cwd, gitBranch, links = [], background } = row
  return (
    <span className="session-facts">
      {open && <b>открыта</b>}
      <span>{when}</span>
      {showCwd && cwd && (
        <span className="session-name" {...tip(cwd)}>
          <span>{projectName(cwd)}</span>
        </span>
      )}
      {gitBranch && !OF_COPY.test(gitBranch) && (
        <span className="session-name" {...tip(`Ветка ${gitBranch}`)}>
          <Icon name="branch" size={11} />
          <span>{gitBranch}</span>
        </span>
      )}
      {links.length > 1 && <span {...tip(linksTitle(links))}>⇄ {links.length}</span>}
      {background && <span {...tip('Фоновый запуск: claude -p, codex exec или сабагент')}>фон</span>}
    </span>
  )
}

function QuickButtons({ row, busy, actions, onMenu }: SessionRowProps & { busy: boolean }) {
  const providers = useSessionStore((store) => store.providers)

  async function moveTo(provider: ProviderId) {
    const label = providerLabel(provider)
    const text = `Перенести беседу «${row.title}» в ${label}?\n\nИстория переедет, откроется панель ${label}.`
    if (await askUser({ text, confirm: 'Перенести' })) await actions.open(row, provider)
  }

  return (
    <div className="session-quick">
      {handoffTargets(providers, launchOf(row)).map((provider) => (
        <IconButton
          key={provider}
          icon={PROVIDERS[provider].icon}
          label={`Открыть с историей в ${providerLabel(provider)}`}
          aria-label={`Открыть в ${providerLabel(provider)}`}
          disabled={busy}
          onClick={() => void moveTo(provider)}
        />
      ))}
      <IconButton
        icon="more"
        label="Ещё: закрепить, переименовать, перенести…"
        aria-label="Ещё"
        aria-haspopup="menu"
        onClick={({ currentTarget }) => onMenu({ row, at: currentTarget })}
      />
    </div>
  )
}
