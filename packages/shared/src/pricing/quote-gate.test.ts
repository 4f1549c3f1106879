/*
 * Checks which quote tickets stay valid as the partner changes, and the exact sequence of quoting
 * flags sent to the listener. Each test gets a fresh gate, so sequence numbers and tokens start at
 * 1.
 */
import { describe, expect, it } from 'vitest';
import { CustomerQuoteGate } from './quote-gate.ts';

function watchedGate() {
  const flags: boolean[] = [];
  return { flags, gate: new CustomerQuoteGate((quoting) => flags.push(quoting)) };
}

describe('CustomerQuoteGate', () => {
  it('drops the answers of a partner who was switched away', () => {
    const { gate, flags } = watchedGate();
    expect(gate.isQuoting()).toBe(false);
    const first = gate.switchCustomer('C1');
    const second = gate.switchCustomer('C2');
    expect([first, second]).toEqual([
      { customerSeq: 1, customerId: 'C1', token: 1 },
      { customerSeq: 2, customerId: 'C2', token: 2 },
    ]);
    expect(gate.canApply(first)).toBe(false);
    expect(gate.canApply(second)).toBe(true);

    gate.finish(first);
    // The switch to C2 already cleared the first token, so finishing that ticket reports nothing.
    expect(flags).toEqual([true, true]);
    gate.finish(second);
    gate.finish(second);
    // The repeated finish adds no second false, because the token is gone after the first.
    expect(flags).toEqual([true, true, false]);
  });

  it('keeps quoting until every single quote has finished', () => {
    const { gate, flags } = watchedGate();
    const tickets = [gate.beginSingleQuote('C1'), gate.beginSingleQuote('C1')];
    for (const ticket of tickets) gate.finish(ticket);
    // Two starts report true, the first finish reports true again as one token remains, and the
    // last reports false.
    expect(flags).toEqual([true, true, true, false]);
  });

  it('stops quoting at once when the bill loses its partner or has no lines', () => {
    const { gate, flags } = watchedGate();
    const ticket = gate.beginSingleQuote('C1');
    gate.switchCustomer('', false);
    gate.finish(ticket);
    expect(flags).toEqual([true, false]);
  });

  it('lets a single quote for another partner supersede the switch', () => {
    const gate = new CustomerQuoteGate();
    const switched = gate.switchCustomer('C1');
    // The customer sequence stays at 1 here; the changed id alone invalidates the earlier ticket.
    const single = gate.beginSingleQuote('C2');
    expect([gate.canApply(switched), gate.canApply(single)]).toEqual([false, true]);
  });
});
