import type { BrowserTabRecord } from '../records.ts'

const MAX_AGENT_NOTES = 5

export function addNote(notes: string[], text: string): void {
  notes.push(text)
  notes.splice(0, notes.length - MAX_AGENT_NOTES)
}

/** What happened in the tab without the agent's doing; it hears of it with its next answer. */
export function noteForAgent(tab: BrowserTabRecord, text: string): void {
  if (tab.agent || tab.driving) addNote(tab.agentNotes, text)
}
