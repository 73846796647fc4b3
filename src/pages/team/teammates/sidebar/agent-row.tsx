import { memo, useLayoutEffect, useRef } from 'react'
import { shallow } from 'zustand/shallow'
import { openFolder } from '#pages/kit/links'
import { ActionRow, Badge, FIRST_CLICK_ONLY, IconButton, type MenuEntry, RowSlot } from '#pages/kit/ui'
import { type AgentSummary, useAgents } from '#pages/model/teammates'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { plainText } from '#shared/programs/markdown'
import type { TeammateAgent } from '#shared/team/teammates'
import { AgentFace } from '../face/agent-face.tsx'
import { newChat } from '../new-chat.ts'
import { removeQuestion } from '../texts.ts'

interface AgentRowProps {
  agent: TeammateAgent
  active: boolean
  summary: AgentSummary
  /** Of the last change in its chats; empty without any. */
  age: string
}

function Slot({ summary, age }: Pick<AgentRowProps, 'summary' | 'age'>) {
  if (summary.needsYou > 0) return <Badge tone="warn">Ждёт вас</Badge>
  if (summary.working > 0) return <Badge tone="accent">{summary.working}</Badge>
  return summary.status === 'error' ? <Badge tone="fail">Ошибка</Badge> : age
}

/** A pinned agent's is a card with a large face. */
function Row({ agent, active, summary, age }: AgentRowProps) {
  const opener = useRef<HTMLButtonElement>(null)
  const { id, name, face, engine, brief, home, pinned } = agent
  const { select, setPage, pin, remove } = useAgents.getState()
  const engineLabel = HARNESS_CAPS[engine].label
  const pinning = { label: pinned ? 'Открепить' : 'Закрепить', run: () => pin(id, !pinned) }

  useLayoutEffect(() => {
    if (active) opener.current?.scrollIntoView({ block: 'nearest' })
  }, [active])

  const menu = (): MenuEntry[] => [
    { label: 'Новый чат', icon: 'plus', run: () => void newChat(id) },
    { ...pinning, icon: 'pin' },
    {
      label: 'Настройки, память, скиллы',
      icon: 'gear',
      run() {
        select(id)
        setPage('settings')
      },
    },
    { label: 'Открыть домашнюю папку', icon: 'folder', run: () => void openFolder(home) },
    'separator',
    {
      label: 'Удалить агента',
      icon: 'trash',
      danger: true,
      confirm: removeQuestion(agent),
      run: () => void remove(id),
    },
  ]

  return (
    <ActionRow
      className={pinned ? 'agent-row agent-pinned' : 'agent-row'}
      active={active}
      tooltip={brief || name}
      onOpen={() => select(id)}
      opener={opener}
      actions={
        <>
          <IconButton icon="pin" size={13} label={pinning.label} pressed={!!pinned} onClick={pinning.run} />
          <IconButton
            icon="plus"
            size={13}
            label="Новый чат с агентом"
            aria-label="Новый чат"
            onClick={() => void newChat(id)}
            {...FIRST_CLICK_ONLY}
          />
        </>
      }
      menuLabel={`Действия: ${name}`}
      menu={menu}
    >
      <AgentFace face={face} size={pinned ? 56 : 30} status={summary.status} />
      <span className="agent-text">
        <span className="agent-name">
          <span>{name}</span>
          {summary.unread > 0 && <i role="img" aria-label="Есть непрочитанное" />}
          <RowSlot>
            <Slot summary={summary} age={age} />
          </RowSlot>
        </span>
        {pinned && <small>{engineLabel}</small>}
        {(!pinned || summary.lastText) && (
          <small>{(summary.lastText && plainText(summary.lastText)) || engineLabel}</small>
        )}
      </span>
    </ActionRow>
  )
}

/** Every change of any chat makes all summaries anew. */
export const AgentRow = memo(
  Row,
  (a, b) => a.agent === b.agent && a.active === b.active && a.age === b.age && shallow(a.summary, b.summary),
)
