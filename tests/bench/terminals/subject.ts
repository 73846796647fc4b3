/** A program in a terminal, as someone in front of the screen has it. */
export interface Line {
  write(data: string): void
  /** Replaces the one listener. */
  onData(listener: (data: string) => void): void
}

/** One way to run programs in terminals. */
export interface Subject {
  name: string
  open(command: string): Line
  close(): Promise<void>
}

export const SIZE = { cols: 120, rows: 30 }

/** Resolves once the text has come. */
export function shown(line: Line, text: string): Promise<void> {
  let tail = ''
  return new Promise((resolve) => {
    line.onData((data) => {
      tail = (tail + data).slice(-Math.max(4096, data.length))
      if (tail.includes(text)) resolve()
    })
  })
}
