import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react'
import { Button, tip, useWindowShown } from '#pages/kit/ui'
import { putMatch, rt, useCommunity } from '#pages/model/community'
import { useWorkspaceVisible } from '#pages/model/panes'
import { each, matchOf } from '#shared/online/community'
import { GameHead, GamePanel } from '../panel/index.ts'
import { useGames } from '../play/index.ts'
import { useColumns } from '../table/index.ts'
import { ArenaBox, Credit } from './arena-box.tsx'
import { useAround } from './around.ts'
import { type LiveGame, liveLocal, liveMatch } from './live-game.ts'
import { Lobby } from './lobby.tsx'
import { panelOf } from './panel-props.ts'
import { playersOf } from './player-cards.tsx'
import { GameError, GameTable, Hero } from './stage.tsx'
import { useFreshView } from './use-fresh-view.ts'
import { useTable } from './use-table.ts'
import { modeLine } from './words.ts'
import './games.css'

function useLiveGame(): LiveGame | undefined {
  const local = useGames((games) => games.local)
  const remoteId = useGames((games) => games.remoteId)
  const match = useCommunity(({ matches }) => matches[remoteId ?? ''])
  const me = useCommunity((community) => community.me?.id)
  return useMemo(() => {
    if (match) return liveMatch(match, me)
    return local ? liveLocal(local) : undefined
  }, [local, match, me])
}

/** Matches that began in another window, or before this one. */
function useOwnMatches() {
  const online = useCommunity(({ status }) => status.state === 'online')
  useEffect(() => {
    if (!online) return
    rt({ t: 'match.list', mine: true }).then(
      (matches) => each(matchOf, matches).forEach(putMatch),
      // Whatever changes is pushed.
      () => {},
    )
  }, [online])
}

const FIELDS = 'input, textarea, [contenteditable]'

/** The "Играть" section: the lobby, the board, and the panel of its game. */
export function Play({ compact = false }: { compact?: boolean }) {
  const area = useRef<HTMLDivElement>(null)
  const columns = useColumns(area)
  const around = useAround()
  const live = useLiveGame()
  const [table, change] = useTable(live?.key ?? '')
  useOwnMatches()
  useEffect(() => useGames.getState().resume(), [])
  const inWindow = useWorkspaceVisible()
  const isWatched = useWindowShown() && inWindow
  useEffect(() => (isWatched ? useGames.getState().watch() : undefined), [isWatched])
  useFreshView(area, live?.key, table.lobby ?? false)

  const last = live?.moves.length ?? 0
  const ply = Math.min(table.ply ?? last, last)
  const show = (next: number) => change({ ply: next >= last ? undefined : Math.max(0, next) })

  function onKeyDown(event: KeyboardEvent) {
    const { key, target, defaultPrevented } = event
    if (!live || defaultPrevented || (target instanceof Element && target.matches(FIELDS))) return
    const next = { ArrowLeft: ply - 1, ArrowRight: ply + 1, Home: 0, End: last }[key]
    if (next === undefined) return
    event.preventDefault()
    show(next)
  }

  const closeLobby = () => change({ lobby: false })
  const openLobby = () => change({ lobby: true })
  const lobby = <Lobby compact={compact} onDone={closeLobby} onBack={live && table.lobby ? closeLobby : undefined} />
  if (!live) {
    const stage = (
      <div className="games-stage">
        <GameError />
        <Hero />
      </div>
    )
    return (
      <div ref={area} className="games-play" data-columns={compact ? 1 : columns} data-compact={compact || undefined}>
        <div className="games-column">
          {lobby}
          {!compact && columns < 3 && <Arena />}
          {compact && <GameError />}
        </div>
        {!compact && stage}
        {!compact && columns === 3 && (
          <div className="games-column">
            <Arena />
          </div>
        )}
      </div>
    )
  }

  const players = playersOf(live, ply, around)
  const names = players.map(({ name }) => name)
  const panel = panelOf(live, ply, names, around)
  const flips = live.game === 'chess' || live.game === 'checkers'
  const head = <GameHead game={live.game} line={modeLine(live)} />
  const panelView = (
    <GamePanel
      {...panel}
      onPly={show}
      onFlip={flips ? () => change({ flip: !table.flip }) : undefined}
      compact={compact}
      head={compact ? undefined : head}
      onNew={columns === 2 && !compact ? openLobby : undefined}
    />
  )
  const stage = (
    <div className="games-stage">
      <GameError />
      <GameTable
        live={live}
        ply={ply}
        flip={table.flip ?? false}
        players={players}
        rating={panel.over}
        resultSeen={table.resultSeen ?? false}
        onLatest={() => show(last)}
        onResultSeen={() => change({ resultSeen: true })}
      />
      {(compact || columns === 1) && panelView}
    </div>
  )
  const frame = {
    ref: area,
    className: 'games-play',
    'data-live': true,
    'data-columns': compact ? 1 : columns,
    'data-compact': compact || undefined,
    onKeyDown,
  }
  if (compact) {
    return (
      <div {...frame}>
        {table.lobby ? (
          lobby
        ) : (
          <>
            <header className="match-bar">
              {head}
              <Button icon="plus" size="small" onClick={openLobby} {...tip('Выбрать другую игру или соперника')}>
                Новая
              </Button>
            </header>
            {stage}
          </>
        )}
      </div>
    )
  }
  return (
    <div {...frame}>
      {columns === 3 && <div className="games-column">{lobby}</div>}
      {stage}
      {columns > 1 && (
        <div className="games-column">
          {columns === 2 && table.lobby ? lobby : panelView}
          <Credit />
        </div>
      )}
      {columns === 1 && <div className="games-column">{lobby}</div>}
    </div>
  )
}

const Arena = () => (
  <>
    <ArenaBox />
    <Credit />
  </>
)
