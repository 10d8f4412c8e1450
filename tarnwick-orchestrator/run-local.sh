#!/usr/bin/env bash
# Starts the service from a source checkout, packed if the application names such a program.
# `exec`: whoever started this script signals the service itself.
cd "$(dirname "$0")" && exec ../node_modules/node/bin/node --use-system-ca "${TARNWICK_ORCH_PROGRAM:-main.ts}"
