import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { Button, IconButton, Progress, tip } from '#pages/kit/ui'
import { useChatMetas } from '#pages/model/chats'
import { type AgentSummary, summarizeAgent, useAgentChats, useAgents } from '#pages/model/teammates'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { TeammateAgent } from '#shared/team/teammates'
import { AgentFace } from '../face/agent-face.tsx'
import { AgentChat } from './agent-chat.tsx'
import { AgentSections } from './agent-sections.tsx'
import { ChatTabs } from './chat-tabs.tsx'

function statusLabel({ needsYou, working, status }: AgentSummary): string {
  if (needsYou > 0) return 'Ждёт вашего ответа'
  if (working > 0) return `${working} ${working === 1 ? 'работает' : 'работают'}`
  return status === 'error' ? 'Ошибка' : 'Готов'
}

export function AgentScreen({ agent }: { agent: TeammateAgent }) {
  const { id, name, face, engine, brief } = agent
  const chats = useAgentChats(id)
  const areRead = useChatMetas(({ loaded }) => loaded)
  const chatId = useAgents(({ activeChat }) => activeChat[id])
  const page = useAgents((store) => store.page)
  const { setPage } = useAgents.getState()
  const chat = chats.find((one) => one.id === chatId)
  const summary = summarizeAgent(chats)
  const talks = page === 'chat'
  const unwritten = !brief.trim()

  return (
    <main className="chat-screen" {...YIELDS_KEYBOARD}>
      <header className="agent-bar">
        <AgentFace face={face} size={28} status={summary.status} />
        <div className="agent-bar-name">
          <h1>{name}</h1>
          <small>Работает на {HARNESS_CAPS[chat?.engine ?? engine].label}</small>
        </div>
        <span className="agent-state" data-status={summary.status} role="status">
          {statusLabel(summary)}
        </span>
        <div className="agent-bar-actions">
          {!talks && (
            <Button size="small" icon="arrow-left" onClick={() => setPage('chat')} {...tip('Вернуться к беседе')}>
              К беседе
            </Button>
          )}
          <IconButton
            icon="gear"
            className="agent-gear"
            label={unwritten ? 'Настройки, память и скиллы — бриф ещё не написан' : 'Настройки, память и скиллы'}
            pressed={!talks}
            data-dot={unwritten || undefined}
            onClick={() => setPage(talks ? 'settings' : 'chat')}
          />
        </div>
      </header>
      {talks && !areRead ? (
        // What is sent without the list would begin a chat beside the one that was open last.
        <Progress>Открываю беседу…</Progress>
      ) : talks ? (
        <>
          <ChatTabs agentId={id} chats={chats} shownId={chat?.id} />
          <AgentChat agent={agent} chat={chat} newest={chats[0]?.id} />
        </>
      ) : (
        <AgentSections agent={agent} page={page} />
      )}
    </main>
  )
}
