import { letterOf } from '#shared/window/keys'
import type { PasteSource } from './clipboard.ts'

/** What the pane does with a key before the widget sees it. */
export type KeyAction =
  /** The widget makes its own sequence of it. */
  | { do: 'widget' }
  /** The window gets the key, neither the widget nor the pane. */
  | { do: 'window' }
  | { do: 'feed'; data: string }
  | { do: 'type'; text: string; counts?: boolean }
  | { do: 'replace'; text: string; erase: string }
  | { do: 'paste'; source: PasteSource }
  | { do: 'copy'; keep: boolean }
  | { do: 'cut'; erase: string }
  | { do: 'select' }
  /** The widget makes an Enter of it, but the user may have his agent program send by it. */
  | { do: 'ctrlEnter' }
  | { do: 'repaint' }
  | { do: 'search' }
  /** Taken, and nothing happens. */
  | { do: 'nothing' }

export interface KeyScene {
  mac: boolean
  /** The pane's kind, and the harness that runs in it. */
  agent: string
  harness: string | undefined
  composing: boolean
  hasSelection(): boolean
  hasInputLine(): boolean
  /** A full-screen program that is no agent has the terminal. */
  inProgram(): boolean
  /** The key does something in the main window, and nothing in this one. */
  isForMainWindow(event: KeyboardEvent): boolean
  /** Keys that erase the selected part of the typed text. */
  eraseSelection(): string
}

const WIDGET: KeyAction = { do: 'widget' }
const NEW_LINE_HARNESSES = ['claude', 'codex', 'opencode']

const isPrintable = (key: string): boolean => [...key].length === 1

/** Not the end of a press, and nothing that an input method works on. */
export const isKeyPress = (event: KeyboardEvent, composing: boolean): boolean =>
  event.type === 'keydown' && !event.isComposing && !composing && event.keyCode !== 229

/** The first row that fits decides. */
export function keyAction(event: KeyboardEvent, scene: KeyScene): KeyAction {
  const { key, ctrlKey, altKey, shiftKey, metaKey, repeat } = event
  const bare = !ctrlKey && !altKey && !metaKey

  if (!isKeyPress(event, scene.composing)) return WIDGET
  if (key === 'F4' && altKey && !ctrlKey && !metaKey && !scene.mac) return { do: 'window' }
  // As an escape sequence it would stop an agent, refuse its question or delete what is typed.
  if (!bare && scene.isForMainWindow(event) && !scene.inProgram()) return { do: 'nothing' }
  if (scene.agent === 'codex' && altKey && !ctrlKey && !shiftKey && !metaKey) {
    if (key === 'ArrowUp') return { do: 'feed', data: '\x1b[1;3A' }
    if (key === 'ArrowDown') return { do: 'feed', data: '\x1b[1;3B' }
  }
  if (key === 'Insert' && shiftKey && bare) return { do: 'paste', source: 'shift-insert' }
  if (key === ' ' && (ctrlKey || altKey) && !metaKey) return scene.inProgram() ? WIDGET : { do: 'type', text: ' ' }
  const isAgentsEnter = key === 'Enter' && !altKey && !metaKey && NEW_LINE_HARNESSES.includes(scene.harness ?? '')
  if (isAgentsEnter && shiftKey !== ctrlKey) return shiftKey ? { do: 'type', text: '\n' } : { do: 'ctrlEnter' }
  const erases = key === 'Backspace' || key === 'Delete'
  if (bare && (erases || isPrintable(key)) && scene.hasSelection()) {
    const erase = scene.eraseSelection()
    if (erase) return { do: 'replace', text: erases ? '' : key, erase }
  }
  if (key === ' ' && bare) return { do: 'type', text: ' ', counts: true }

  const app = scene.mac ? metaKey : ctrlKey
  const other = scene.mac ? ctrlKey : metaKey
  if (!app || altKey || other) return WIDGET
  switch (letterOf(event)) {
    case 'a':
      return !shiftKey && scene.hasInputLine() ? { do: 'select' } : WIDGET
    case 'v':
      return repeat ? { do: 'nothing' } : { do: 'paste', source: 'ctrl-v' }
    case 'c':
      return shiftKey || scene.hasSelection() ? { do: 'copy', keep: shiftKey } : WIDGET
    case 'x': {
      const erase = !shiftKey && scene.hasSelection() ? scene.eraseSelection() : ''
      if (!erase) return WIDGET
      return repeat ? { do: 'nothing' } : { do: 'cut', erase }
    }
    case 'f':
      // Without Shift it belongs to the program where Ctrl is the application's key.
      return shiftKey !== scene.mac ? { do: 'search' } : WIDGET
    case 'l':
      return shiftKey ? { do: 'repaint' } : WIDGET
    default:
      return WIDGET
  }
}
