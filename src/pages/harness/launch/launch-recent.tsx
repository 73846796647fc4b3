import { useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Button, Notice, tip } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { respawnPane } from '#pages/terminal'
import { relTime } from '#pages/workspaces/chrome'
import type { Workspace } from '#shared/state'
import { messageOf } from '#shared/unknown'
import { type Conversations, neighbours, type StoredSession } from '../neighbours.ts'
import { type OpenSessionResult, openSessionAs } from './open-session.ts'
import './launch-recent.css'

const MAX_ROWS = 6

const PROVIDERS: Readonly<Record<string, { icon: IconName; color: string; label: string }>> = {
  claude: { icon: 'claude', color: 'var(--claude)', label: 'Claude' },
  codex: { icon: 'codex', color: 'var(--codex)', label: 'Codex' },
  opencode: { icon: 'opencode', color: 'var(--text-dim)', label: 'OpenCode' },
}
const OTHER = { icon: 'prompt', color: 'var(--text-dim)', label: 'Другой CLI' } as const

const keyOf = ({ conversationId, provider, id }: StoredSession) => conversationId ?? `${provider}:${id}`
const timeOf = ({ activity, mtime }: StoredSession) => activity ?? mtime
/** The program that last ran the conversation. */
const launchOf = ({ lastLaunch, provider }: StoredSession) => lastLaunch?.provider ?? provider

/** The latest conversations of the project's folder, each one click away. */
export function LaunchRecent({ workspace }: { workspace: Workspace }) {
  const { conversations } = neighbours
  return workspace.root && conversations ? <Recent workspace={workspace} conversations={conversations} /> : null
}

function Recent({ workspace, conversations }: { workspace: Workspace; conversations: Conversations }) {
  const [opening, setOpening] = useState<string>()
  const [question, setQuestion] = useState<{ key: string; elsewhere: NonNullable<OpenSessionResult['elsewhere']> }>()
  const [note, setNote] = useState('')
  const rows = conversations
    .useFolderSessions(workspace.root)
    .filter(({ background }) => !background)
    .toSorted((a, b) => timeOf(b) - timeOf(a))
    .slice(0, MAX_ROWS)
  if (rows.length === 0) return null

  async function open(session: StoredSession, allowElsewhere = false) {
    if (opening) return
    const key = keyOf(session)
    setOpening(key)
    setNote('')
    setQuestion(undefined)
    try {
      const answer = await openSessionAs(session, launchOf(session), workspace, respawnPane, { allowElsewhere })
      if (answer.elsewhere) setQuestion({ key, elsewhere: answer.elsewhere })
      else if (!answer.ok) setNote(answer.error || 'Не удалось открыть беседу.')
    } catch (error) {
      setNote(messageOf(error))
    } finally {
      setOpening(undefined)
    }
  }

  return (
    <section className="launch-recent" aria-label="Последние сессии">
      <header>
        <h3>Последние сессии</h3>
        <button type="button" className="launch-link" onClick={() => useChromeStore.getState().setDrawer('sessions')}>
          <Icon name="sessions" size={12} />
          Все сессии
        </button>
      </header>
      {rows.map((session) => {
        const key = keyOf(session)
        return (
          <div key={key}>
            <SessionRow
              session={session}
              opening={opening === key}
              disabled={!!opening && opening !== key}
              onOpen={() => void open(session)}
            />
            {question?.key === key && (
              <div className="launch-question" role="alertdialog" aria-label="Беседа открыта в другом воркспейсе">
                <span>
                  {question.elsewhere.archived ? 'В архивном воркспейсе' : 'Открыта в'} «
                  {question.elsewhere.workspaceName}»
                </span>
                <Button autoFocus onClick={() => void open(session, true)}>
                  {question.elsewhere.archived ? 'Открыть там' : 'Перейти'}
                </Button>
                <Button kind="quiet" onClick={() => setQuestion(undefined)}>
                  Отмена
                </Button>
              </div>
            )}
          </div>
        )
      })}
      {note && <Notice kind="fail">{note}</Notice>}
    </section>
  )
}

interface SessionRowProps {
  session: StoredSession
  opening: boolean
  disabled: boolean
  onOpen(): void
}

function SessionRow({ session, opening, disabled, onOpen }: SessionRowProps) {
  const { icon, color, label } = PROVIDERS[launchOf(session)] ?? OTHER
  const time = timeOf(session)
  const last = new Date(time).toLocaleString('ru-RU')
  return (
    <button
      type="button"
      className="launch-session"
      disabled={disabled}
      {...tip(`${session.title}\n\nПродолжить в ${label}\nПоследняя реплика: ${last}`)}
      onClick={onOpen}
    >
      <Icon name={icon} size={13} style={{ color }} />
      <span className="launch-session-title">{session.title}</span>
      {session.gitBranch && (
        <small className="launch-session-branch">
          <Icon name="branch" size={11} />
          <span>{session.gitBranch}</span>
        </small>
      )}
      <small>{opening ? 'Открываю…' : relTime(time).replace(/ назад$/, '')}</small>
    </button>
  )
}
