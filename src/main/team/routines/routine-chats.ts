import { type ChatManager, isAtWork, MAX_AGENT_CHATS, UNANSWERED } from '#main/programs/chats'
import type { Teammates } from '#main/team/teammates'
import { type ChatEvent, type ChatMeta, INTERRUPTED } from '#shared/programs/chats'
import type { Routine, RoutineRun, RunStatus } from '#shared/team/teammates'

/** A start takes no longer than this to open its chat. */
const START_MS = 10 * 60_000
/** So long a report stays once it is read: the user may be at work on what it says. */
const READ_MS = 7 * 24 * 60 * 60_000

/**
 * The user has gone on talking about what the run has brought, himself or through YeltoAgent, or may have: of a long chat
 * only the end is read.
 */
async function isUsers(chats: ChatManager, chatId: string): Promise<boolean> {
  const { events, truncated } = await chats.load(chatId)
  return truncated || events.some((event) => event.type === 'turn.start' && (!event.source || event.source === 'yelt'))
}

/**
 * Removes the agent's chats of runs that no routine remembers any more, once their reports are read. When the next run would
 * find no room, the oldest others go too, and last those that are remembered. What somebody uses stays.
 */
async function makeRoom(chats: ChatManager, agentId: string, routines: readonly Routine[]) {
  const remembered = new Set(routines.flatMap(({ runs }) => runs.map(({ id }) => id)))
  const worthOf = ({ routineRunId = '', unread, readAt = 0 }: ChatMeta) =>
    remembered.has(routineRunId) ? 2 : unread || Date.now() - readAt < READ_MS ? 1 : 0
  const ofRuns = chats.list({ kind: 'agent', agentId }).filter(({ routineRunId }) => routineRunId)
  let surplus = ofRuns.length - (MAX_AGENT_CHATS - 1)
  // The oldest first.
  for (const chat of ofRuns.toReversed().toSorted((a, b) => worthOf(a) - worthOf(b))) {
    if (worthOf(chat) > 0 && surplus <= 0) return
    const { id, pinned } = chat
    if (pinned || chats.isLive(id) || (await isUsers(chats, id).catch(() => true))) continue
    await chats.remove(id).catch((error) => console.error('[routines] чат прогона не удалён:', error))
    surplus--
  }
}

/**
 * What earlier runs have left running, for the next one's agent. A server that was only for a check would be in its way, and
 * answer it as it was then; a bot or site that the routine looks after has to go on. Only the agent can tell them apart.
 */
async function leftByRuns(chats: ChatManager, { runs }: Routine, present: string): Promise<string | undefined> {
  const ended = runs.flatMap((run) => {
    const chat = run.id !== present && chats.get(run.chatId ?? '')
    return chat && !isRunActive(run, chats) ? chat : []
  })
  const leftIn = async (usersChats: boolean) => {
    const chatIds = ended.flatMap(({ id, takenOver = false }) => (takenOver === usersChats ? id : []))
    const programs = await chats.leftRunning(chatIds)
    return programs.map(({ name, pid }) => `${name} (PID ${pid})`).join(', ')
  }
  const [ofRuns, ofUser] = [await leftIn(false), await leftIn(true)]
  const told = [
    ofRuns &&
      `Прошлые запуски этой рутины оставили работать: ${ofRuns}. Бот, сайт и другое, что нужно человеку, пусть работает ` +
        'дальше. А сервер, который понадобился только для проверки, заверши, прежде чем запускать свой: он занимает порт и ' +
        'отвечает по старому коду.',
    ofUser &&
      `В чатах прошлых запусков, где человек продолжил разговор, остались работать: ${ofUser}. Они могут быть нужны ` +
        'ему: не завершай их и не запускай второй раз то же самое. Если занят порт, возьми другой.',
  ].filter(Boolean)
  return told.length > 0 ? `<left-running>\n${told.join('\n')}\n</left-running>` : undefined
}

interface Surroundings {
  chats(): Promise<ChatManager>
  agents: Teammates['registry']
  /** All routines, the present run included. */
  routines: readonly Routine[]
}

/**
 * Starts a run: a new chat of the agent, with the routine's instruction as its first message. `knownFailure`: the user is
 * not called when the run fails in this way.
 */
export async function openRoutineChat(
  routine: Routine,
  routineRunId: string,
  { chats, agents, routines }: Surroundings,
  knownFailure?: string,
): Promise<{ chatId: string }> {
  const { agentId, name, instruction } = routine
  await agents.init()
  const agent = agents.get(agentId)
  if (!agent) throw new Error('агент рутины удалён')
  if (!agent.canRunRoutines) throw new Error(`агенту «${agent.name}» рутины запрещены`)
  const manager = await chats()
  await makeRoom(manager, agentId, routines)
  const news = await leftByRuns(manager, routine, routineRunId).catch((error) => {
    console.error('[routines] оставленное прошлыми прогонами:', error)
    return undefined
  })
  const { id: chatId } = await manager.create({ kind: 'agent', agentId, title: name, routineRunId })
  if (knownFailure) manager.noteFailure(chatId, knownFailure)
  const sent = await manager.send({ chatId, text: instruction }, 'routine', news)
  if (!sent.ok) {
    // The run's record tells the reason; an empty chat for each refusal would only fill the list.
    await manager.remove(chatId)
    throw new Error(sent.error || 'ход не отправлен')
  }
  return { chatId }
}

export function isRunActive({ chatId, startedAt }: RoutineRun, chats: ChatManager): boolean {
  if (!chatId) return Date.now() - startedAt < START_MS
  const chat = chats.get(chatId)
  return chat !== undefined && chats.isLive(chatId) && isAtWork(chat.status)
}

/** What the run's record tells of the turn that has ended. */
export function outcomeOf({
  status,
  error,
  unanswered,
}: Pick<ChatEvent<'turn.end'>, 'status' | 'error' | 'unanswered'>): [status: RunStatus, error?: string] {
  if (unanswered) return ['error', UNANSWERED]
  if (status === 'ok') return ['done']
  // Not by the user: the application was gone meanwhile.
  if (error === INTERRUPTED) return ['error', error]
  return status === 'stopped' ? ['stopped'] : ['error', error]
}
