interface Place {
  /** Missing while it is still being fetched. */
  act?: () => void
}

/** Keeps what is typed behind a paste until its text has come from the clipboard. */
export class TypingOrder {
  private readonly line: Place[] = []
  private acting = false

  /** Runs at once, or when all that came before has run. */
  add(act: () => void): void {
    if (this.acting || this.line.length === 0) act()
    else this.line.push({ act })
  }

  /** Takes a place now; the answer fills it, and must be called whatever happens. */
  reserve(): (act: () => void) => void {
    const place: Place = {}
    this.line.push(place)
    return (act) => {
      place.act = act
      this.run()
    }
  }

  private run(): void {
    while (this.line[0]?.act) {
      const { act } = this.line.shift() as Required<Place>
      this.acting = true
      try {
        act()
      } finally {
        this.acting = false
      }
    }
  }
}
