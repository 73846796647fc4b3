import type { ReactNode } from 'react'
import './explained.css'

/** In the place of something that is not there yet, with what to do. */
export const Explained = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="explained">
    <p>{title}</p>
    <small>{children}</small>
  </div>
)
