import type { ReactNode } from 'react'
import './fields.css'

/** One block of a page of fields; without anything to show in it, it isn't there. */
export const Group = ({ title, children }: { title?: string; children: ReactNode }) => (
  <section className="ui-group" aria-label={title}>
    {title && <h2>{title}</h2>}
    {children}
  </section>
)

/** A remark in small print. */
export const Hint = ({ children }: { children: ReactNode }) => <p className="ui-hint">{children}</p>

/** Controls side by side; a text field or picker among them takes the free width. */
export const Row = ({ children }: { children: ReactNode }) => <div className="ui-row">{children}</div>

interface FieldProps {
  label: string
  hintText?: ReactNode
  children: ReactNode
}

/** A label, the controls that it names, and a hint. */
export const Field = ({ label, hintText, children }: FieldProps) => (
  <fieldset className="ui-field">
    <legend>{label}</legend>
    {children}
    {hintText && <Hint>{hintText}</Hint>}
  </fieldset>
)
