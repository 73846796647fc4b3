/** An element of a web page that the human has pointed at. */
export interface PickRecord {
  /** "p1", "p2" …: never given twice in a pane. Agents use it as an element's ref. */
  id: string
  tag: string
  role: string
  name: string
  text: string
  value?: string
  selector: string
  attrs: Record<string, string>
  /** From the parent upwards. */
  ancestors: string[]
  /** Of the page's framework, with the file it comes from, where the page tells them. */
  component?: string
  source?: string
  rect: { x: number; y: number; width: number; height: number }
  styles?: Record<string, string>
  html: string
  url: string
  title?: string
  pickedAt: number
}

/** As pages get it with each state of the pane. */
export type PickView = Pick<PickRecord, 'id' | 'tag' | 'role' | 'name' | 'text' | 'selector' | 'component' | 'source'>
