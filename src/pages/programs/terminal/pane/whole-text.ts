import { showsPicture, wholeDraft } from '#shared/programs/terminals'
import { ask } from './process.ts'

interface WholeText {
  text: string
  /** Nothing of it is out of view, or known only in short: it may be erased. */
  isInView: boolean
}

/** Programs put blanks elsewhere, and write some signs otherwise: "й" of two characters as one, an emoji of several in part. */
const lettersOf = (text: string): string => text.normalize('NFC').replace(/[^\p{L}\p{N}]+/gu, '')

/**
 * What was written into the pane's input line, of which the screen shows this: long pastes and pictures in short, and of a
 * tall prompt some lines. Nothing where a paste is only known in short, as in a part of the line (not `isAll`).
 */
export async function wholeText(paneId: string, shown: string, isAll = true): Promise<WholeText | undefined> {
  const draft = isAll ? await ask(yelto.paneDraft(paneId)) : undefined
  const typed = wholeDraft(draft?.text || draft?.shown ? draft : { shown, text: '' })
  if (!typed) return undefined
  const inView = wholeDraft({ shown, text: typed }) ?? ''
  const [all, seen] = [lettersOf(typed), lettersOf(inView)]
  const isInView = seen.includes(all)
  // Where the program has completed a name, the keys may have only what was typed behind it.
  const text = isInView && seen.length > all.length ? inView : typed
  return { text, isInView: isInView && !showsPicture(text) }
}
