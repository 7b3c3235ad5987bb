/*
 * Builds a tiny language model in the GGUF format and writes it in one go. `writeTestModel` makes
 * the weights from a seeded generator, describes the model and its vocabulary as metadata, then
 * joins the head, the tensor table and the tensor data. The small functions at the end encode
 * single values in little-endian form. The table and the data must run through the tensors in the
 * same order, because the table holds the offsets of the data.
 */
import { writeFileSync } from "node:fs";

const EMBEDDING = 64;
const FEED_FORWARD = 128;
const LAYERS = 2;
const HEADS = 4;
const CONTEXT = 4096;
const ALIGNMENT = 32;

const WORDS =
  "the a note day plan of to and in on with for is was tea garden letter river morning paper light road small green old " +
  "write read walk find keep list task week house table bread rain sun wind song book page line word week month year";

const CHAT_TEMPLATE =
  "{% for message in messages %}{{ '<|im_start|>' + message.role + '\\n' + message.content + '<|im_end|>\\n' }}" +
  "{% endfor %}{% if add_generation_prompt %}{{ '<|im_start|>assistant\\n' }}{% endif %}";

/** Kinds of tokens, as the file format numbers them. */
const NORMAL = 1;
const UNKNOWN = 2;
const CONTROL = 3;
const BYTE = 6;

const QUOTATION_MARK = "<0x22>";

/**
 * A token's position is its id. The first three take 0 to 2, a byte has its value plus 3, so the
 * quotation mark (34) is 37, and the words start at 262. The `Set` removes words that occur twice
 * in the list, such as `week`.
 */
const vocabulary: readonly (readonly [text: string, kind: number])[] = [
  ["<unk>", UNKNOWN],
  ["<s>", CONTROL],
  ["</s>", CONTROL],
  ...Array.from(
    { length: 256 },
    (_, byte) => [`<0x${byte.toString(16).toUpperCase().padStart(2, "0")}>`, BYTE] as const,
  ),
  ["<|im_start|>", CONTROL],
  ["<|im_end|>", CONTROL],
  ["▁", NORMAL],
  ...[...new Set(WORDS.split(" "))].map((word) => [`▁${word}`, NORMAL] as const),
];

/**
 * Writes a model file of half a megabyte that a real engine loads and runs. Its weights are random, always the same
 * ones: it answers with words that mean nothing, and never ends by itself.
 */
export function writeTestModel(file: string, { architecture = "llama" } = {}): void {
  // The matrices draw from one sequence, so adding one or changing their order gives other weights
  // to those made after it.
  const random = seeded(7);
  // Spread from -0.125 up to just below 0.125.
  const weights = (count: number) => Float32Array.from({ length: count }, () => (random() - 0.5) / 4);
  const ones = (count: number) => new Float32Array(count).fill(1);
  const matrix = (columns: number, rows: number) => ({ shape: [columns, rows], data: weights(columns * rows) });
  // All ones, so it scales nothing. The layers share this object, but the file gets a copy under
  // each name.
  const norm = { shape: [EMBEDDING], data: ones(EMBEDDING) };
  const output = matrix(EMBEDDING, vocabulary.length);
  for (const [at, [text, kind]] of vocabulary.entries()) {
    // A view, not a copy, so changing the row changes `output`. Token 37 has the values 2368 to
    // 2431.
    const row = output.data.subarray(at * EMBEDDING, (at + 1) * EMBEDDING);
    // A text in JSON must end now and then. Whatever else isn't a word has no weight, so that it never wins by itself.
    if (text === QUOTATION_MARK) row.set(row.map((weight) => weight * 1.5));
    else if (kind !== NORMAL || text === "▁") row.fill(0);
  }
  const layers = Array.from({ length: LAYERS }, (_, layer) => ({
    [`blk.${layer}.attn_norm.weight`]: norm,
    [`blk.${layer}.attn_q.weight`]: matrix(EMBEDDING, EMBEDDING),
    [`blk.${layer}.attn_k.weight`]: matrix(EMBEDDING, EMBEDDING),
    [`blk.${layer}.attn_v.weight`]: matrix(EMBEDDING, EMBEDDING),
    [`blk.${layer}.attn_output.weight`]: matrix(EMBEDDING, EMBEDDING),
    [`blk.${layer}.ffn_norm.weight`]: norm,
    [`blk.${layer}.ffn_gate.weight`]: matrix(EMBEDDING, FEED_FORWARD),
    [`blk.${layer}.ffn_up.weight`]: matrix(EMBEDDING, FEED_FORWARD),
    [`blk.${layer}.ffn_down.weight`]: matrix(FEED_FORWARD, EMBEDDING),
  }));
  const tensors = Object.assign(
    { "token_embd.weight": matrix(EMBEDDING, vocabulary.length), "output_norm.weight": norm, "output.weight": output },
    ...layers,
  ) as Readonly<Record<string, { readonly shape: readonly number[]; readonly data: Float32Array<ArrayBuffer> }>>;

  // A text that isn't in the vocabulary gives -1, which `u32` refuses with an error.
  const idOf = (token: string) => vocabulary.findIndex(([text]) => text === token);
  // The keys carry the architecture's name, so they must change together with it. Each head gets
  // 64 / 4 = 16 dimensions. The end token is the one that closes a message in the chat template.
  const metadata: Readonly<Record<string, Buffer>> = {
    "general.architecture": text(architecture),
    "general.alignment": whole(ALIGNMENT),
    [`${architecture}.context_length`]: whole(CONTEXT),
    [`${architecture}.embedding_length`]: whole(EMBEDDING),
    [`${architecture}.block_count`]: whole(LAYERS),
    [`${architecture}.feed_forward_length`]: whole(FEED_FORWARD),
    [`${architecture}.attention.head_count`]: whole(HEADS),
    [`${architecture}.attention.layer_norm_rms_epsilon`]: real(1e-5),
    [`${architecture}.rope.dimension_count`]: whole(EMBEDDING / HEADS),
    "tokenizer.ggml.model": text("llama"),
    "tokenizer.ggml.tokens": list(vocabulary.map(([token]) => text(token))),
    "tokenizer.ggml.scores": list(vocabulary.map((_, at) => real(-at))),
    "tokenizer.ggml.token_type": list(vocabulary.map(([, kind]) => signed(kind))),
    "tokenizer.ggml.bos_token_id": whole(idOf("<s>")),
    "tokenizer.ggml.eos_token_id": whole(idOf("<|im_end|>")),
    "tokenizer.ggml.unknown_token_id": whole(idOf("<unk>")),
    "tokenizer.chat_template": text(CHAT_TEMPLATE),
  };

  // The head opens with the format's mark and version, then the numbers of tensors and of metadata
  // entries, which tell a reader how many of each follow.
  const parts = [Buffer.from("GGUF"), u32(3), u64(Object.keys(tensors).length), u64(Object.keys(metadata).length)];
  for (const [key, value] of Object.entries(metadata)) parts.push(bare(key), value);
  // Offsets count from the start of the tensor data, not of the file, so the length of the head
  // doesn't matter here.
  let offset = 0;
  for (const [name, { shape, data }] of Object.entries(tensors)) {
    // Name, number of dimensions, the dimensions, the type (0 is 32-bit float) and the offset.
    parts.push(bare(name), u32(shape.length), ...shape.map(u64), u32(0), u64(offset));
    offset += padded(data.byteLength);
  }
  const head = Buffer.concat(parts);
  // Zeros fill up to where the data may begin: a head of 100 bytes gets 28 more.
  const contents = [head, Buffer.alloc(padded(head.length) - head.length)];
  for (const { data } of Object.values(tensors)) {
    // Takes the whole buffer behind the array, which is right only while each tensor owns its
    // buffer. A `subarray` here would write its neighbours too.
    contents.push(Buffer.from(data.buffer), Buffer.alloc(padded(data.byteLength) - data.byteLength));
  }
  writeFileSync(file, Buffer.concat(contents));
}

/** Values of the file's head: the number of their type, then themselves. */
const whole = (value: number) => Buffer.concat([u32(4), u32(value)]);
/**
 * Written through the unsigned writer, so a negative value throws. The token kinds are all
 * positive.
 */
const signed = (value: number) => Buffer.concat([u32(5), u32(value)]);
const text = (value: string) => Buffer.concat([u32(8), bare(value)]);

/**
 * Four bytes for the type, then four for the number.
 */
function real(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeUInt32LE(6);
  bytes.writeFloatLE(value, 4);
  return bytes;
}

/**
 * The type is written once, taken from the first value, and cut off all of them. So the values
 * must share one type, and an empty list fails.
 */
function list(values: readonly Buffer[]): Buffer {
  const [type] = values.map((value) => value.subarray(0, 4));
  return Buffer.concat([u32(9), type!, u64(values.length), ...values.map((value) => value.subarray(4))]);
}

/**
 * The length counts bytes, not characters: `▁the` has 4 characters but 6 bytes.
 */
function bare(value: string): Buffer {
  return Buffer.concat([u64(Buffer.byteLength(value)), Buffer.from(value)]);
}

function u32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}

function u64(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64LE(BigInt(value));
  return bytes;
}

/**
 * Rounds up to the next multiple of 32: 33 becomes 64, and 32 stays.
 */
function padded(length: number): number {
  return Math.ceil(length / ALIGNMENT) * ALIGNMENT;
}

/**
 * `Math.imul` keeps the low 32 bits and `>>> 0` makes them unsigned, so the result is at least 0
 * and below 1. Seed 7 gives the state 1025555898 first, about 0.239, which becomes a weight of
 * about -0.065.
 */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}
