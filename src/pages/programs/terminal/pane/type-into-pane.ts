import { findPane } from '#pages/model/records'
import { followChange, useStore } from '#pages/model/workspaces'
import { harnessOf, programCan } from '#shared/programs/harness'
import { notForShell } from '#shared/programs/terminals'
import { wrapPaste } from './paste.ts'
import { ask } from './process.ts'
import { inputDrops } from './registries.ts'
import { leaveText } from './sleep.ts'

/** False where this window has no view of the pane. */
function typeIntoView(paneId: string, text: string, mayAnswer: boolean): boolean {
  const pane = inputDrops.get(paneId)
  if (mayAnswer) pane?.paste(text)
  else if (pane) leaveText(paneId, text)
  return pane !== undefined
}

/**
 * A shell that takes no pastes would run the lines one by one, also the one that an agent has left, and only a view of the
 * pane knows whether it does.
 */
const needsView = (text: string): boolean => /[\r\n]/.test(text)

async function typeUnseen(paneId: string, text: string, mayAnswer: boolean): Promise<void> {
  const [runs, stage = 'ready'] = await Promise.all([ask(yelto.ptyHas(paneId)), ask(yelto.paneStartStage(paneId))])
  // The user may have turned to the pane meanwhile.
  if (typeIntoView(paneId, text, mayAnswer)) return
  if (runs === false || stage !== 'ready' || needsView(text)) leaveText(paneId, text)
  else yelto.ptyInput(paneId, wrapPaste(text))
}

/** Typed into an agent program, a tab is a key, which in OpenCode chooses another agent. In a paste it is a letter. */
const typedForAgent = (text: string): string => notForShell(/[\r\n]/.test(text) ? text : text.replaceAll('\t', ' '))

/**
 * Types a text into a pane, without sending it off. The user goes on from there. Its letters would answer what a program
 * asks, so it waits until that is answered. `isSpeech`: it may be the answer, for a program that takes one in words.
 */
export function typeIntoPane(paneId: string, given: string, isSpeech = false): void {
  const place = findPane(useStore.getState().workspaces, paneId)
  const program = harnessOf(place?.pane)
  const text = program ? typedForAgent(given) : given
  const mayAnswer = isSpeech && programCan(program, 'keepsPastes')
  if (!typeIntoView(paneId, text, mayAnswer)) void typeUnseen(paneId, text, mayAnswer)
  if (place) followChange(place.workspace.id)
}
