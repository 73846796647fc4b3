export interface PhoneState {
  devices: readonly { id: string }[]
  notes: readonly string[]
}

export interface PhoneHumanRequest {
  id: string
  /** Closed: it is no longer asked. */
  done?: boolean
}
