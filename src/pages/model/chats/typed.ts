// What was typed and not sent. All windows know it: a workspace that changes its window takes it along.

import { useCallback, useMemo } from 'react'
import { create } from 'zustand'
import { type Common, shareValues } from '#pages/kit/system'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'

const useTyped = create<Readonly<Record<string, string>>>(() => ({}))

let common: Common<string> | undefined

/** Begins to hear of the other windows, and to tell them. */
export function shareTyped(): () => void {
  common = shareValues<string>('typed', (place, text = '') => useTyped.setState({ [place]: text }))
  return () => {
    common?.end()
    common = undefined
  }
}

/** What was begun in the cards of a chat is at places below this one. */
export const answersIn = (chatId: string): string => `answer:${chatId}:`

export const typedIn = (place: string): string => useTyped.getState()[place] ?? ''

export function setTyped(place: string, text: string): void {
  if (text === typedIn(place)) return
  useTyped.setState({ [place]: text })
  common?.set(place, text || undefined)
}

/** What was sent comes back, and is followed by what the user has typed since. */
export const withReturned = (sent: string, typed: string | undefined): string =>
  [sent, typed].filter(Boolean).join('\n\n')

/** What was sent leaves, and what the user has added to it stays. */
export const withoutSent = (sent: string, typed: string): string =>
  typed.startsWith(sent) ? typed.slice(sent.length).trimStart() : typed

/** What was sent leaves its field, unless the user has changed it there meanwhile. */
export function dropSent(place: string, sent: string): void {
  if (typedIn(place).trim() === sent.trim()) setTyped(place, '')
}

export function forgetTyped(isGone: (place: string) => boolean): void {
  for (const place of Object.keys(useTyped.getState())) if (isGone(place)) setTyped(place, '')
}

/** The text of the input at that place. */
export function useTypedText(place: string) {
  const text = useTyped((typed) => typed[place] ?? '')
  return [text, useCallback((next: string) => setTyped(place, next), [place])] as const
}

const editsIn = <Form>(text: string) => objectOrEmpty(parsedOrNothing(text)) as Partial<Form>

/**
 * What the user has changed in a form and not saved: it is there again when he comes back, also what comes for it while he is
 * away. `forget` is for what was saved or given up.
 */
export function useTypedEdits<Form extends object>(place: string) {
  const [text, setText] = useTypedText(place)
  const edits = useMemo(() => editsIn<Form>(text), [text])
  const setEdits = useCallback(
    (change: (now: Partial<Form>) => Partial<Form>) => {
      const next = change(editsIn<Form>(typedIn(place)))
      setText(Object.keys(next).length > 0 ? JSON.stringify(next) : '')
    },
    [place, setText],
  )
  const forget = useCallback(() => setText(''), [setText])
  return { edits, setEdits, forget }
}
