/** The signed-in account; a guest has neither name nor address. */
export interface Account {
  displayName?: string
  email?: string
}
