import { use } from 'react'
import { Button } from '#pages/kit/ui'
import { AGENT_LABEL, STATUS_LABEL } from '#pages/model/community'
import { GameGlyph, joinMatch } from '#pages/online/games'
import type { MessageCard, PaneShare } from '#shared/online/community'
import { GAMES, isGameId } from '#shared/online/games'
import type { WorkCard } from '#shared/secrets'
import { ShowGames } from './show-games.ts'

type Skills = Extract<MessageCard, { kind: 'skills' }>['bundle']
type Invitation = Extract<MessageCard, { kind: 'game' }>['game']

/** Strangers name the kinds and statuses, also those that every object has. */
const labelIn = (labels: Readonly<Record<string, string>>, name: string) =>
  Object.hasOwn(labels, name) ? labels[name] : undefined

export const agentLabel = (agent: string): string | undefined => labelIn(AGENT_LABEL, agent)

export const StatusDot = ({ status }: { status: string }) => <i className="card-dot" data-status={status} />

const percent = (part: number | undefined) => `${Math.min(1, Math.max(0, part ?? 0)) * 100}%`

function WorkCardView({ card: { project, emoji, agents = [], layout = [], note } }: { card: WorkCard }) {
  return (
    <div className="message-card">
      <b className="talk-name">{`${emoji || '📁'} ${project ?? ''}`}</b>
      {layout.length > 0 && (
        <div className="work-map" aria-hidden>
          {layout.map(({ x, y, w, h }, index) => (
            <i
              // biome-ignore lint/suspicious/noArrayIndexKey: the cells of a sent card never change
              key={index}
              data-kind={agents[index]?.kind}
              data-status={agents[index]?.status}
              style={{ left: percent(x), top: percent(y), width: percent(w), height: percent(h) }}
            />
          ))}
        </div>
      )}
      {agents.map(({ kind, status, title }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a sent card never change
        <span key={index}>
          <StatusDot status={status} />
          {agentLabel(kind) ?? kind}
          {title && ` · ${title}`}
        </span>
      ))}
      {note && <small>{note}</small>}
    </div>
  )
}

const PaneCard = ({ pane: { agent, title, status } }: { pane: PaneShare }) => (
  <div className="message-card">
    <span>
      <b>{agentLabel(agent) ?? 'Панель'}</b>
      {` · ${title} `}
      <StatusDot status={status} />
      {labelIn(STATUS_LABEL, status)}
    </span>
  </div>
)

const SkillsCard = ({ bundle: { title, items } }: { bundle: Skills }) => (
  <div className="message-card">
    <b>{`🧰 ${title}`}</b>
    {items.map(({ kind, name, source }) => (
      <small key={`${kind} ${name} ${source}`}>
        {`${kind === 'mcp' ? 'MCP' : 'Скилл'} · ${name} `}
        <code>{source}</code>
      </small>
    ))}
    <small>Установить: Библиотека → введите название в строку поиска</small>
  </div>
)

function GameCard({ invitation: { game, matchId } }: { invitation: Invitation }) {
  const showGames = use(ShowGames)
  function play() {
    showGames()
    void joinMatch(matchId)
  }
  return (
    <div className="message-card game-card">
      <GameGlyph id={game} />
      <span>
        <b>{isGameId(game) ? GAMES[game].title : game}</b>
        <small>{isGameId(game) ? 'приглашение сыграть' : 'игра не поддерживается этой версией'}</small>
      </span>
      {isGameId(game) && <Button onClick={play}>Играть</Button>}
    </div>
  )
}

export function CardView({ card }: { card: MessageCard }) {
  switch (card.kind) {
    case 'work':
      return <WorkCardView card={card.work} />
    case 'pane':
      return <PaneCard pane={card.pane} />
    case 'skills':
      return <SkillsCard bundle={card.bundle} />
    case 'game':
      return <GameCard invitation={card.game} />
    default:
      return <p className="message-gone">Карточка, которую эта версия приложения не показывает</p>
  }
}
