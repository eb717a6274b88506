#!/usr/bin/env python3
"""lanes-in-all-flow.py FIRST COUNT [options of run-kernels]: compares random control flow, in which each lane
counts the active lanes, with an interpreter that keeps the set of lanes at each program point.

Jumps leave up to three loops, loops are also made of `goto`, cases of a switch fall through, functions loop and
return, and conditions depend on the number of active lanes. The lanes of a wave reconverge after a statement."""
import json
import random
import subprocess
import sys
import tempfile

LANES = 32
HEAD = """#pragma OPENCL EXTENSION cl_khr_subgroups : enable
#pragma OPENCL EXTENSION cl_khr_subgroup_ballot : enable
#define COUNT sub_group_ballot_bit_count(sub_group_ballot(1))
"""
LOOPS = {  # code before and after the body
    "for": ("for (uint I = 0; I < #; ++I) {", "}"),
    "two tests": ("for (uint I = 0; I < # && acc % 7 != 3; ++I) {", "}"),
    "endless": ("for (uint I = 0;; ++I) { if (I == #) break;", "}"),
    "while": ("uint I = -1; while (++I < #) {", "}"),
    "do": ("uint I = 0; do {", "} while (++I < #);"),
    "crowd": ("uint I = 0; while (COUNT > 3 && I < #) { ++I;", "}"),
    "goto": ("uint I = 0; again_I: {", "next_I:; } if (++I < #) goto again_I; end_I:;"),
}


class Program:
    """Functions, each a list of statements; each calls only earlier ones."""

    def __init__(self, seed):
        self.random = random.Random(seed)
        self.names = 0
        self.loops, self.labels, self.functions = [], [], []
        for _ in range(self.random.randrange(3)):
            self.functions.append((self.random.choice(["", "__attribute__((noinline)) "]), self.block(2)))
        self.functions.append(("", self.block(0)))

    def condition(self):
        r = self.random
        test = r.choice(["acc >> A & 1", "lane >> A & 1", "COUNT & B", "acc % 3 == lane % 3", "f"])
        if self.loops and r.random() < 0.6:
            test = r.choice(["I == A", "I >= A", "I == (lane & B)", "(lane ^ I) & 1"])
            test = test.replace("I", r.choice(self.loops)[0])
        return test.replace("A", str(r.randrange(4))).replace("B", str(r.choice([1, 3])))

    def block(self, depth):
        return [self.statement(depth) for _ in range(self.random.randrange(1, 4))]

    def name(self, letter):
        self.names += 1
        return f"{letter}{self.names}"

    def statement(self, depth):
        r = self.random
        kind = r.choice(["count", "if", "loop", "jump"] * 3 + ["store", "switch", "label", "call", "enter"])
        if kind == "if" and depth < 6:
            return kind, self.condition(), self.block(depth + 1), self.block(depth + 1) if r.random() < 0.4 else []
        if kind == "loop" and len(self.loops) < 3 and depth < 6:
            form, name = r.choice(list(LOOPS)), self.name("i")
            self.loops.append((name, form))
            body = self.block(depth + 1)
            self.loops.pop()
            return kind, form, name, r.randrange(1, 5), body
        if kind == "switch" and depth < 5:
            loops, self.loops = self.loops, [(name, "case") for name, _ in self.loops]
            cases = [(self.block(depth + 2), r.random() < 0.5) for _ in range(r.randrange(2, 5))]
            self.loops = loops
            return kind, r.choice(["lane", "acc"]), cases
        if kind == "label" and depth < 5:
            self.labels.append(self.name("l"))
            body = self.block(depth + 1)
            return kind, self.labels.pop(), body
        if kind == "jump":
            jumps = ["return"] + ["leave"] * 3 * bool(self.labels)
            if self.loops:
                jumps += ["continue"] * 2 + ["break"] * 2
            jump = r.choice(jumps)
            name, form = self.loops[-1] if self.loops else ("", "")
            if jump in ("break", "continue") and form == "case":
                jump = "return"
            if jump == "leave":
                name = r.choice(self.labels)
            before = [("count", r.randrange(100))] if r.random() < 0.6 else []
            return "if", self.condition(), before + [(jump, name, form)], []
        if kind == "call" and self.functions:
            return kind, r.randrange(len(self.functions))
        if kind == "enter":
            return kind, self.name("e"), r.randrange(2, 5), r.randrange(3)
        return ("store" if kind == "store" else "count"), r.randrange(100)


def write(block, indent="  "):
    text = ""
    for kind, *rest in block:
        inner = indent + "  "
        if kind == "count":
            line = f"acc = acc * 31 + COUNT + {rest[0]};"
        elif kind == "store":
            line = f"w[lane] = {rest[0]};"
        elif kind == "if":
            line = f"if ({rest[0]}) {{\n{write(rest[1], inner)}{indent}}}"
            if rest[2]:
                line += f" else {{\n{write(rest[2], inner)}{indent}}}"
        elif kind == "loop":
            form, name, rounds, body = rest
            before, behind = (part.replace("I", name).replace("#", str(rounds)) for part in LOOPS[form])
            line = f"{before}\n{write(body, inner)}{indent}{behind}"
        elif kind == "switch":
            line = f"switch ({rest[0]} % {len(rest[1])}) {{\n"
            for number, (body, runs_on) in enumerate(rest[1]):
                line += f"{indent}case {number}: {{\n{write(body, inner)}{indent}}}{'' if runs_on else ' break;'}\n"
            line += indent + "}"
        elif kind == "label":
            line = f"{{\n{write(rest[1], inner)}{indent}}}\n{indent}{rest[0]}:;"
        elif kind == "call":
            line = f"acc = f{rest[0]}(w, f, lane, acc);"
        elif kind == "enter":  # the middle of a loop
            name, rounds, bit = rest
            line = (f"uint {name} = acc & 1; switch (acc >> {bit} & 1) {{ case 0: for (; {name} < {rounds}; ++{name}) "
                    f"{{ acc = acc * 5 + 1; case 1: acc ^= w[lane + {LANES}] + {name}; }} }}")
        else:
            name, form = rest
            line = {"return": "return acc;", "leave": f"goto {name};"}.get(kind, kind + ";")
            if form == "goto" and kind in ("break", "continue"):
                line = f"goto {'end' if kind == 'break' else 'next'}_{name};"
        text += f"{indent}{line}\n"
    return text


def source(program):
    text = HEAD
    for number, (attribute, body) in enumerate(program.functions):
        text += f"{attribute}uint f{number}(volatile global uint *w, uint f, uint lane, uint acc) {{\n"
        text += write(body) + "  return acc;\n}\n"
    last = len(program.functions) - 1
    return text + ("kernel void k(global uint *o, volatile global uint *w, uint f) {\n"
                   "  uint lane = get_sub_group_local_id();\n"
                   f"  o[lane] = f{last}(w, f, lane, lane * 7 + f);\n}}\n")


class Endless(Exception):
    pass


class Lanes:
    """Runs a program, set of lanes by set of lanes."""

    def __init__(self, program, flag):
        self.functions, self.flag = program.functions, flag
        self.acc = [lane * 7 + flag for lane in range(LANES)]
        self.variables = {}
        self.steps = 0

    def holds(self, test, lanes):
        """Returns the lanes of a set for which a condition holds."""
        self.steps += 1
        if self.steps > 3000:
            raise Endless
        code = compile(test.replace("&&", "and"), "", "eval")
        values = {"COUNT": len(lanes), "f": self.flag}
        return {lane for lane in lanes if eval(code, {}, {**values, "acc": self.acc[lane], "lane": lane,
                                                        **{name: v[lane] for name, v in self.variables.items()}})}

    def run(self, block, lanes, jumps):
        """Returns the lanes that reach the end; jumps collects the others."""
        for kind, *rest in block:
            if not lanes:
                break
            if kind == "count":
                for lane in lanes:
                    self.acc[lane] = (self.acc[lane] * 31 + len(lanes) + rest[0]) & 0xFFFFFFFF
            elif kind == "if":
                inside = self.holds(rest[0], lanes)
                beside = lanes - inside
                lanes = self.run(rest[1], inside, jumps) | self.run(rest[2], beside, jumps)
            elif kind == "loop":
                lanes = self.loop(*rest, lanes, jumps)
            elif kind == "switch":
                value, cases = rest
                waiting = {lane: (lane if value == "lane" else self.acc[lane]) % len(cases) for lane in lanes}
                lanes, running = set(), set()
                for number, (body, runs_on) in enumerate(cases):
                    running |= {lane for lane, case in waiting.items() if case == number}
                    running = self.run(body, running, jumps)
                    if not runs_on:
                        lanes, running = lanes | running, set()
                lanes |= running
            elif kind == "label":
                lanes = self.run(rest[1], lanes, jumps) | jumps.pop(rest[0], set())
            elif kind == "call":
                inner = {}
                variables, self.variables = self.variables, {}
                lanes = self.run(self.functions[rest[0]][1], lanes, inner) | inner.pop("return", set())
                self.variables = variables
            elif kind == "enter":
                for lane in lanes:
                    self.enter(lane, *rest[1:])
            elif kind != "store":
                jumps.setdefault(rest[0] if kind == "leave" else kind, set()).update(lanes)
                return set()
        return lanes

    def enter(self, lane, rounds, bit):
        acc, counter = self.acc[lane], self.acc[lane] & 1
        inside = acc >> bit & 1
        while inside or counter < rounds:
            if not inside:
                acc = acc * 5 + 1 & 0xFFFFFFFF
            acc ^= counter
            inside, counter = 0, counter + 1
        self.acc[lane] = acc

    def loop(self, form, name, rounds, body, lanes, jumps):
        counters = self.variables[name] = [-1 if form == "while" else 0] * LANES
        test = {"two tests": f"{name} < {rounds} && acc % 7 != 3", "crowd": f"COUNT > 3 && {name} < {rounds}"}.get(
            form, f"{name} < {rounds}")
        out, inside, tested = set(), set(lanes), form not in ("do", "goto")
        steps_first = form in ("while", "crowd")
        while inside:
            if form == "while":
                for lane in inside:
                    counters[lane] += 1
            if tested:
                # The second part of a condition is only evaluated
                # for the lanes that pass the first one.
                stay = self.holds(test, inside)
                out |= inside - stay
                inside = stay
            if form == "crowd":
                for lane in inside:
                    counters[lane] += 1
            tested = True
            inner = {}
            inside = self.run(body, inside, inner) | inner.pop("continue", set())
            out |= inner.pop("break", set())
            for target, leaving in inner.items():
                jumps.setdefault(target, set()).update(leaving)
            if not steps_first:
                for lane in inside:
                    counters[lane] += 1
        del self.variables[name]
        return out


def results(program, flag):
    """Returns the expected result, or None for programs that run too long."""
    lanes = Lanes(program, flag)
    try:
        lanes.run([("call", len(program.functions) - 1)], set(range(LANES)), {})
    except Endless:
        return None
    return [f"{acc:08x}" for acc in lanes.acc]


def launch(programs, options):
    """Returns the results of each program, or the error messages."""
    with tempfile.TemporaryDirectory() as folder:
        index = []
        for seed, program in programs.items():
            with open(f"{folder}/p{seed}.cl", "w") as file:
                file.write(source(program))
            buffers = [{"kind": "buffer", "type": "uint", "count": LANES * n, "access": access, "init": ["zero"]}
                       for n, access in ((1, "out"), (2, "scratch"))]
            index.append({"file": f"p{seed}.cl", "kernel": "k", "options": "-cl-std=CL3.0",
                          "global": [LANES], "local": [LANES],
                          "args": buffers + [{"kind": "value", "type": "uint", "init": ["values", seed % 2]}]})
        with open(folder + "/index.json", "w") as file:
            json.dump({"kernels": index}, file)
        said = subprocess.run(["run-kernels", folder, folder + "/out", *options],
                              stdout=subprocess.PIPE, text=True).stdout
        got = {}
        for seed in programs:
            try:
                with open(f"{folder}/out/p{seed}.txt") as file:
                    got[seed] = file.read().split("\n", 1)[1].split()[:LANES]
            except FileNotFoundError:
                got[seed] = [line for line in said.splitlines() if f"p{seed}." in line] or "stopped"
        return got


def main(first, count, *options):
    runs = wrong = 0
    end = int(first) + int(count)
    for start in range(int(first), end, 20):
        programs = {seed: Program(seed) for seed in range(start, min(start + 20, end))}
        wanted = {seed: results(program, seed % 2) for seed, program in programs.items()}
        programs = {seed: program for seed, program in programs.items() if wanted[seed]}
        got = launch(programs, options)
        for seed in programs:
            if got[seed] != wanted[seed]:
                wrong += 1
                print(seed, *options, got[seed] if isinstance(got[seed], str) or len(got[seed]) < LANES else
                      f"{sum(a != b for a, b in zip(got[seed], wanted[seed]))} lanes differ", flush=True)
        runs += len(programs)
    print(runs, "kernels,", wrong, "wrong")
    return wrong


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]) > 0)
