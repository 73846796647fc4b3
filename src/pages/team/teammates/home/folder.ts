import type { ReactNode } from 'react'

/** A kind of text files in an agent's home, with all that differs between notes and skills. */
export interface HomeFolder<Entry> {
  texts: {
    title: string
    add: string
    newName: string
    placeholder: string
    loading: string
    empty: string
    emptyHint: string
    remove: string
    choose: string
    chooseHint: string
    discard: string
    /** The question when the file was changed by somebody else meanwhile. */
    overwrite: string
    removeQuestion(name: string): string
  }
  list(agentId: string): Promise<Entry[]> | undefined
  read(agentId: string, name: string): Promise<string> | undefined
  write(agentId: string, name: string, text: string): Promise<void> | undefined
  remove(agentId: string, name: string): Promise<void> | undefined
  nameOf(entry: Entry): string
  /** The name that a new file gets for what the user has typed; empty when that makes none. */
  newName(typed: string): string
  newText(name: string): string
  /** The heading of the open file. */
  heading(name: string): string
  row(entry: Entry): { tooltip: string; view: ReactNode }
}
