import { type ToolCaller, ToolError, type ToolFamily } from '#main/base/rpc'
import { text as asStr, serialQueues } from '#shared/base'
import type { Recognise } from '../screen/read.ts'
import { RefTable } from '../screen/refs.ts'
import type { ToJpeg } from './looks.ts'
import { PhoneCall, type PhonesForAgents, type PhoneView } from './phone-call.ts'
import { statusText } from './status.ts'
import { PHONE_INSTRUCTIONS, STATUS_TOOL, TOOLS } from './tools.ts'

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
      const { id, driver } = await phones.ensureReady(asStr(args.device) || current.get(caller.paneId))
      current.set(caller.paneId, id)
      phones.agentWatch(id)
      // The agent need not wait for the pane, and can do without.
      void deps.ensurePane(caller.paneId, caller.workspaceId).catch(() => {})
      const callHuman = (reason: string) => deps.callHuman(caller, phones.nameOf(id), reason)
      const call = new PhoneCall(id, driver, phones, signal, viewOf(caller, id), deps.ocr, callHuman)
      // Connecting may have taken longer than the agent's patience.
      call.refuseCancelled()
      const run = () => tool.run(call, args, deps.toJpeg)
      if (tool.annotations?.readOnlyHint) return run()
      return actions.run(id, async () => {
        await call.letHumanFinish()
        return run()
      })
    },
    forget(paneId) {
      views.delete(paneId)
      current.delete(paneId)
    },
  }
}
