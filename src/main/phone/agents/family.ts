import { type ToolAnswer, type ToolCaller, ToolError, type ToolFamily } from '#main/base/rpc'
import { text as asStr, serialQueues } from '#shared/base'
import type { PhoneDevice } from '#shared/phone'
import type { Recognise } from '../screen/read.ts'
import { RefTable } from '../screen/refs.ts'
import type { ToJpeg } from './looks.ts'
import { PhoneCall, type PhonesForAgents, type PhoneView } from './phone-call.ts'
import { statusText } from './status.ts'
import { PHONE_INSTRUCTIONS, STATUS_TOOL, TOOLS } from './tools.ts'

const called = ({ name, id }: PhoneDevice): string => (name === id ? name : `${name} (${id})`)
/** Agents start a simulator to try an application there, and take the user's own phone for it. */
const REAL = { ios: ', настоящий: симуляторы iOS эти инструменты не видят', android: '' }

/** Which phone an agent works on: it may believe that it is another one, such as the emulator that it has started. */
function choiceAmong(devices: readonly PhoneDevice[], id: string): string {
  const own = devices.find((device) => device.id === id)
  const others = devices.filter((device) => device !== own && !device.released)
  // Its cable may have been pulled meanwhile.
  if (!own) return ''
  const chosen = `Телефон: ${called(own)}${REAL[own.os]}`
  return others.length === 0
    ? chosen
    : `${chosen}. Подключены ещё: ${others.map(called).join(', ')} — выбирай через device`
}

const withNote = (note: string, answer: ToolAnswer): ToolAnswer =>
  typeof answer === 'string' ? `${note}\n${answer}` : { content: [{ type: 'text', text: note }, ...answer.content] }

export interface PhoneFamilyDeps {
  /** Loads the phone manager when it is first called. */
  manager(): Promise<PhonesForAgents>
  /** Agents may use phones, and one has been used before. */
  enabled(): boolean
  /** Shows the human the phone beside the agent. */
  ensurePane(paneId: string, workspaceId: string): Promise<unknown>
  /** Calls the human to the phone of this name; answers what ends the call. */
  callHuman(caller: ToolCaller, phone: string, reason: string): () => void
  toJpeg: ToJpeg
  ocr: Recognise
}

/** The human's phones as tools for agents. */
export function createPhoneFamily(deps: PhoneFamilyDeps): ToolFamily {
  /** By agent pane, then by phone. */
  const views = new Map<string, Map<string, PhoneView>>()
  /** By agent pane, the phone that it works on: without a name it means that one, whichever others are connected. */
  const current = new Map<string, string>()
  /** By agent pane, what it knows of that choice. */
  const choices = new Map<string, string>()
  /** By phone: what one agent types would go to the field that another one has just touched. */
  const actions = serialQueues()

  function viewOf({ paneId }: ToolCaller, phone: string): PhoneView {
    const own = views.get(paneId) ?? new Map<string, PhoneView>()
    views.set(paneId, own)
    const view = own.get(phone) ?? { refs: new RefTable() }
    own.set(phone, view)
    return view
  }

  return {
    tools: [STATUS_TOOL, ...TOOLS],
    instructions: PHONE_INSTRUCTIONS,
    enabled: deps.enabled,
    whenOff: 'управление телефоном для агентов выключено в настройках YeltoCode',
    async call(name, args, caller, signal) {
      const phones = await deps.manager()
      if (name === STATUS_TOOL.name) return statusText(phones, args)
      const tool = TOOLS.find((each) => each.name === name)
      if (!tool) throw new ToolError('bad_request', `неизвестный инструмент: ${name}`)
      const device = asStr(args.device)
      const { id, driver } = await phones.ensureReady(device || current.get(caller.paneId))
      current.set(caller.paneId, id)
      phones.agentWatch(id)
      // The agent need not wait for the pane, and can do without.
      void deps.ensurePane(caller.paneId, caller.workspaceId).catch(() => {})
      const callHuman = (reason: string) => deps.callHuman(caller, phones.nameOf(id), reason)
      const call = new PhoneCall(id, driver, phones, signal, viewOf(caller, id), deps.ocr, callHuman)
      // Connecting may have taken longer than the agent's patience.
      call.refuseCancelled()
      const run = async () => {
        const answer = await tool.run(call, args, deps.toJpeg)
        const choice = choiceAmong(phones.list().devices, id)
        const isNews = !device && choice !== choices.get(caller.paneId)
        choices.set(caller.paneId, choice)
        return choice && isNews ? withNote(choice, answer) : answer
      }
      if (tool.annotations?.readOnlyHint) return run()
      return actions.run(id, async () => {
        await call.letHumanFinish()
        return run()
      })
    },
    forget(paneId) {
      views.delete(paneId)
      current.delete(paneId)
      choices.delete(paneId)
    },
  }
}
