/*
 * Answers a WebSocket handshake on a raw stream and then reads and writes the frames itself.
 * Arriving bytes gather in a buffer, from which whole frames are cut one after another; control
 * frames are handled here, and finished messages go to a callback. Once closing has begun, nothing
 * more is read or written. The owner sets its callbacks on the connection that the handshake
 * returns.
 */
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

/**
 * Fixed by the RFC. With any other value, clients reject the handshake.
 */
const HANDSHAKE_SUFFIX = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
const OPCODES = { continuation: 0, text: 1, close: 8, ping: 9, pong: 10 } as const;
const CLOSE_CODES = { normal: 1000, protocolError: 1002, tooBig: 1009 } as const;
/** Far more than any message of a till. */
const MOST_BYTES = 64 * 1024;

interface Frame {
  readonly isLast: boolean;
  readonly opcode: number;
  readonly payload: Buffer;
  /** Where the next frame begins. */
  readonly end: number;
}

/** The server's end of a WebSocket (RFC 6455) that carries short texts. */
export class SocketConnection {
  /**
   * Both callbacks do nothing until the owner replaces them, so a text that is read earlier is
   * lost.
   */
  onMessage: (text: string) => void = () => undefined;
  onClose: () => void = () => undefined;
  private readonly stream: Duplex;
  /**
   * Bytes that don't make up a whole frame yet.
   */
  private unread: Buffer;
  /**
   * The message so far, when it comes in several fragments.
   */
  private message: Buffer = Buffer.alloc(0);
  private isClosing = false;

  private constructor(stream: Duplex, head: Buffer) {
    this.stream = stream;
    this.unread = head;
    stream.on('data', (chunk: Buffer) => {
      this.unread = Buffer.concat([this.unread, chunk]);
      this.readFrames();
    });
    // The other side has finished sending. Destroying the stream leads to its close event, and so
    // to `onClose`.
    stream.on('end', () => stream.destroy());
    // The end of a connection that breaks is told by its closing.
    stream.on('error', () => undefined);
    stream.on('close', () => this.onClose());
  }

  /** Answers the handshake. Nothing comes of a request that isn't one. */
  static accept(request: IncomingMessage, stream: Duplex, head: Buffer): SocketConnection | undefined {
    const key = request.headers['sec-websocket-key'];
    if (request.headers.upgrade?.toLowerCase() !== 'websocket' || !key) {
      stream.end('HTTP/1.1 400 Bad Request\r\nConnection: close\r\n\r\n');
      return undefined;
    }
    // The client compares this digest of its own key to see that the server speaks WebSocket.
    const accepted = createHash('sha1')
      .update(key + HANDSHAKE_SUFFIX)
      .digest('base64');
    const lines = ['HTTP/1.1 101 Switching Protocols', 'Upgrade: websocket', 'Connection: Upgrade'];
    stream.write(`${[...lines, `Sec-WebSocket-Accept: ${accepted}`].join('\r\n')}\r\n\r\n`);
    return new SocketConnection(stream, head);
  }

  send(text: string): void {
    this.write(OPCODES.text, Buffer.from(text));
  }

  close(code: number = CLOSE_CODES.normal): void {
    if (this.isClosing) return;
    const payload = Buffer.alloc(2);
    payload.writeUInt16BE(code);
    // The close frame must be written before the flag is set, because `write` drops everything
    // after that.
    this.write(OPCODES.close, payload);
    this.isClosing = true;
    this.stream.end();
  }

  terminate(): void {
    // Sends no close frame, but `onClose` is still called.
    this.stream.destroy();
  }

  private write(opcode: number, payload: Buffer): void {
    if (this.isClosing || !this.stream.writable) return;
    const { length } = payload;
    // 0x80 marks the only fragment of a message. A text of 5 bytes gets the header 81 05; one of
    // 300 gets 81 7E 01 2C, with the length in the last two bytes. These hold at most 65,535, and
    // a longer payload throws.
    const header =
      length < 126 ? Buffer.from([0x80 | opcode, length]) : Buffer.from([0x80 | opcode, 126, 0, 0]);
    if (length >= 126) header.writeUInt16BE(length, 2);
    this.stream.write(Buffer.concat([header, payload]));
  }

  private readFrames(): void {
    // One chunk may hold several frames or just a part of one. Closing, from here or from a
    // callback, ends the loop.
    while (!this.isClosing) {
      const frame = readFrame(this.unread);
      if (frame === 'incomplete') return;
      if (typeof frame === 'number') {
        this.close(frame);
      } else {
        this.unread = this.unread.subarray(frame.end);
        this.take(frame);
      }
    }
  }

  private take({ opcode, isLast, payload }: Frame): void {
    switch (opcode) {
      case OPCODES.close:
        this.close();
        break;
      case OPCODES.ping:
        this.write(OPCODES.pong, payload);
        break;
      case OPCODES.pong:
        break;
      default:
        // A first fragment replaces what was there and a continuation is appended, so "Hel" and
        // "lo" become "Hello".
        this.message = opcode === OPCODES.continuation ? Buffer.concat([this.message, payload]) : payload;
        // Checked at every fragment, so an endless message can't fill the memory. The text is
        // decoded only when it is whole, since a character may be split between fragments.
        if (this.message.length > MOST_BYTES) this.close(CLOSE_CODES.tooBig);
        else if (isLast) this.onMessage(this.message.toString('utf8'));
    }
  }
}

/** The first frame, or the code with which the connection has to end because of it. */
function readFrame(bytes: Buffer): Frame | 'incomplete' | number {
  const [first, second] = bytes;
  if (first === undefined || second === undefined) return 'incomplete';
  const isMasked = (second & 0x80) !== 0;
  // Clients have to mask their frames, and the reserved bits must be zero because no extension was
  // agreed on.
  if (!isMasked || (first & 0x70) !== 0) return CLOSE_CODES.protocolError;

  const shortLength = second & 0x7f;
  // 127 announces a length of eight bytes, which is refused unread.
  if (shortLength === 127) return CLOSE_CODES.tooBig;
  // A payload of 300 bytes has its mask at 4 and its content from 8 to 308; one of 5 bytes has
  // them at 2 and from 6 to 11.
  const maskStart = shortLength === 126 ? 4 : 2;
  const payloadStart = maskStart + 4;
  if (bytes.length < payloadStart) return 'incomplete';
  const length = shortLength === 126 ? bytes.readUInt16BE(2) : shortLength;
  const end = payloadStart + length;
  if (bytes.length < end) return 'incomplete';

  const mask = bytes.subarray(maskStart, payloadStart);
  // A copy, so that unmasking doesn't change the received bytes.
  const payload = Buffer.from(bytes.subarray(payloadStart, end));
  for (let index = 0; index < length; index++) {
    payload[index] = (payload[index] ?? 0) ^ (mask[index % 4] ?? 0);
  }
  return { isLast: (first & 0x80) !== 0, opcode: first & 0x0f, payload, end };
}
