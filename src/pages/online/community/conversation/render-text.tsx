import type { ReactNode } from 'react'
import { OutsideLink } from './outside-link.tsx'

const SPECIAL = /(https?:\/\/[^\s<>"']+)|@([a-z\d_]{3,24})/g

/** A message's text with its links and mentions; there is no other markup. */
export function renderText(text: string, nick: string | undefined): ReactNode[] {
  const pieces: ReactNode[] = []
  let end = 0
  for (const { 0: found, 1: address, 2: name, index } of text.matchAll(SPECIAL)) {
    pieces.push(
      text.slice(end, index),
      address ? (
        <OutsideLink key={index} href={address}>
          {address}
        </OutsideLink>
      ) : (
        <mark key={index} data-me={name === nick}>
          {found}
        </mark>
      ),
    )
    end = index + found.length
  }
  return [...pieces, text.slice(end)]
}
