import { useState } from 'react'
import { AIMED_CLICKS_ONLY, Badge, Button, Dialog, Notice } from '#pages/kit/ui'
import { mayRestart } from '#pages/model/statuses'
import type { ClaudePaneInfo } from './claude-panes.ts'

export interface McpRestartProps {
  itemName: string
  kind: 'install' | 'uninstall'
  panes: readonly ClaudePaneInfo[]
  onClose(): void
}

type Outcome = 'restarted' | 'failed'

function PaneState({ pane, outcome }: { pane: ClaudePaneInfo; outcome?: Outcome }) {
  if (outcome === 'restarted') return <Badge tone="run">перезапущен</Badge>
  if (outcome) return <Badge tone="warn">не перезапустился</Badge>
  return pane.working && <Badge tone="warn">агент работает</Badge>
}

const interrupted = (count: number): string =>
  `${count === 1 ? 'В одном из терминалов' : `В ${count} терминалах`} агент сейчас отвечает — перезапуск прервёт незаконченный ответ. Беседа сохранится, агент продолжит с того же места.`

/** Offers to restart the agents that still have the old list of MCP servers. */
export function McpRestartModal({ itemName, kind, panes, onClose }: McpRestartProps) {
  const [outcomes, setOutcomes] = useState<ReadonlyMap<string, Outcome>>(new Map())
  const [restarting, setRestarting] = useState(false)
  const left = panes.filter(({ paneId }) => outcomes.get(paneId) !== 'restarted')
  const working = left.filter((pane) => pane.working).length
  const installed = kind === 'install'

  async function restart() {
    setRestarting(true)
    if (!(await mayRestart(...left.map(({ paneId }) => paneId)))) return setRestarting(false)
    await Promise.all(
      left.map(async ({ paneId }) => {
        const outcome = (await yelto.turnRestart(paneId).catch(() => false)) ? 'restarted' : 'failed'
        setOutcomes((before) => new Map([...before, [paneId, outcome]]))
      }),
    )
    setRestarting(false)
  }

  return (
    <Dialog
      title={
        installed ? 'MCP заработает после перезапуска терминалов' : 'Сервер отключится после перезапуска терминалов'
      }
      label="Перезапуск терминалов"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{left.length > 0 ? 'Позже' : 'Закрыть'}</Button>
          {left.length > 0 && (
            // The dialog comes when an install ends, perhaps under a pointer that is about to press.
            <Button kind="primary" autoFocus disabled={restarting} onClick={restart} {...AIMED_CLICKS_ONLY}>
              Перезапустить сейчас{panes.length > 1 && ` (${left.length})`}
            </Button>
          )}
        </>
      }
    >
      <div className="lib-stack">
        <p>
          «{itemName}»{' '}
          {installed
            ? 'подключён, но claude читает список серверов один раз — при запуске. Если сервису нужен вход, войдите после этого в терминале с Claude командой /mcp.'
            : 'удалён из конфига, но запущенные агенты держат его до перезапуска.'}
        </p>
        {panes.length === 0 ? (
          <p>
            Открытых терминалов с Claude сейчас нет —{' '}
            {installed ? 'всё, что запустите дальше, увидит сервер сразу.' : 'при новых запусках сервера уже не будет.'}
          </p>
        ) : (
          <section>
            <h3 className="lib-label">Это касается терминалов:</h3>
            <ul className="lib-panes">
              {panes.map((pane) => (
                <li key={pane.paneId}>
                  <b className="ui-label">{pane.title}</b>
                  <small className="ui-label">{pane.workspaceName}</small>
                  <PaneState pane={pane} outcome={outcomes.get(pane.paneId)} />
                </li>
              ))}
            </ul>
          </section>
        )}
        {working > 0 && <Notice kind="warn">{interrupted(working)}</Notice>}
      </div>
    </Dialog>
  )
}
