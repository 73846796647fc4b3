import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { Button } from '#pages/kit/ui'
import type { Status } from './format.ts'

/** A state as a colour and a word. */
export const Pill = ({ status: [label, tone] }: { status: Status }) => (
  <span className="hosting-pill" data-tone={tone}>
    {label}
  </span>
)

/** The end of what a job or an app has said. */
export function Log({ lines, small }: { lines: readonly string[]; small?: boolean }) {
  const box = useRef<HTMLPreElement>(null)
  const text = lines.join('\n')
  useLayoutEffect(() => {
    if (text && box.current) box.current.scrollTop = box.current.scrollHeight
  }, [text])
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: scrolled by keyboard
    <pre ref={box} className="hosting-log" data-small={small} tabIndex={0}>
      {text || 'Начинаю…'}
    </pre>
  )
}

/** An address that opens in the system's browser. */
export const WebLink = ({ address, children = address }: { address: string; children?: ReactNode }) => (
  <Button kind="link" onClick={() => void yelto.openExternal(address)}>
    {children}
  </Button>
)

export const Failure = ({ children }: { children: ReactNode }) =>
  children ? (
    <p className="hosting-failure" role="alert">
      {children}
    </p>
  ) : null
