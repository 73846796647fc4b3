import { Fragment, useEffect, useMemo, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, List, ListHeading, ListItem, Notice, tellUser, tip, useClock } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { type SessionListRow, sessionWhen } from '#shared/programs/conversations'
import type { Workspace } from '#shared/window/state'
import { PROVIDERS } from '../programs.ts'
import { fullWhen, launchOf, rowKey, shortWhen } from '../rows.ts'
import { loadSessions, sessionListKey } from '../store/lists.ts'
import { useSessionStore } from '../store/store.ts'
import { ElsewhereQuestion } from './elsewhere-question.tsx'
import { messageFor, useOpening } from './use-opening.ts'
import './launch-recent.css'

const MAX_ROWS = 6

function useLatestSessions(root: string): SessionListRow[] {
  const sessions = useSessionStore(({ lists }) => lists[sessionListKey({ root })]?.sessions)
  const epoch = useSessionStore((store) => store.listsEpoch)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new epoch asks for the list again
  useEffect(() => {
    if (root) void loadSessions({ root })
  }, [root, epoch])
  return useMemo(
    () => (root && sessions ? sessions.toSorted((a, b) => sessionWhen(b) - sessionWhen(a)).slice(0, MAX_ROWS) : []),
    [root, sessions],
  )
}

/** The latest conversations of the project's folder, each one click away. */
export function LaunchRecent({ workspace }: { workspace: Workspace }) {
  const rows = useLatestSessions(workspace.root)
  const [note, setNote] = useState('')
  useClock()
  const { opening, asking, actions } = useOpening(workspace, (result) => {
    const message = result && messageFor(result)
    setNote((!result?.ok && message) || '')
    // The conversation takes the place of this list.
    if (result?.ok && message) void tellUser(message)
  })
  const [openingKey] = Object.keys(opening)
  if (rows.length === 0) return null

  return (
    <section className="launch-recent" aria-label="Последние сессии">
      <header>
        <ListHeading>Последние сессии</ListHeading>
        <Button kind="quiet" size="small" onClick={() => useChromeStore.getState().setDrawer('sessions')}>
          <Icon name="sessions" size={12} />
          Все сессии
        </Button>
      </header>
      <List label="Беседы проекта">
        {rows.map((row) => {
          const key = rowKey(row)
          const { icon, color, label } = PROVIDERS[launchOf(row)]
          const time = sessionWhen(row)
          return (
            <Fragment key={key}>
              <ListItem
                sign={<Icon name={icon} size={13} style={{ color }} />}
                label={row.title}
                aside={
                  <>
                    {row.gitBranch && (
                      <span className="launch-recent-branch">
                        <Icon name="branch" size={11} />
                        <span>{row.gitBranch}</span>
                      </span>
                    )}
                    <span className="launch-recent-when">{openingKey === key ? 'Открываю…' : shortWhen(time)}</span>
                  </>
                }
                disabled={!!openingKey && openingKey !== key}
                onClick={() => void actions.open(row)}
                {...tip(`${row.title}\n\nПродолжить в ${label}\nПоследняя реплика: ${fullWhen(time)}`)}
              />
              {asking?.key === key && <ElsewhereQuestion row={row} asking={asking} actions={actions} />}
            </Fragment>
          )
        })}
      </List>
      {note && <Notice kind="fail">{note}</Notice>}
    </section>
  )
}
