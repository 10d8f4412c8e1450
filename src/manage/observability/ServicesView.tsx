/*
 * Lists the services that received requests in the last hour, each as a button that unfolds its
 * operations. The operations come with the service record, so opening one makes no further
 * request. The opened service is remembered by name and not as a record, so it stays open when the
 * list is loaded anew.
 */
import { useState } from "react";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { ApmService } from "../../lib/manage/observability.ts";
import { getApmServices } from "./client.ts";
import { roundForDisplay } from "./texts.ts";

export function ServicesView() {
  // The 60 minutes are what the hint below calls the last hour, so the two must change together.
  const { data, error } = useCloudQuery(["obs-services"], () => getApmServices(60));
  const [opened, setOpened] = useState<string | null>(null);
  return (
    <>
      <p className="suite-hint">Requests into each service over the last hour.</p>
      <SuiteError text={error} />
      {data?.length === 0 && <EmptyState icon="activity" title="No traced requests yet." />}
      <ul className="suite-list obs-list">
        {data?.map((service) => {
          // One name is held, so opening a service closes the one before it, and a click on the
          // open one sets null and closes it.
          const isOpen = service.service === opened;
          return (
            <li key={service.service}>
              <button
                type="button"
                aria-expanded={isOpen}
                onClick={() => setOpened(isOpen ? null : service.service)}
              >
                <strong>{service.service}</strong>
                <ServiceNumbers service={service} />
              </button>
              {isOpen && <Operations service={service} />}
            </li>
          );
        })}
      </ul>
    </>
  );
}

/** Above it, in per cent, a service stands out. */
const MAX_CALM_ERROR_RATE = 1;

/**
 * The limit itself is still calm: a rate of 1 isn't marked, 1.2 is. The rate is compared as it
 * came, before it is rounded for display.
 */
const ServiceNumbers = ({ service }: { service: ApmService }) => {
  const { rpm, error_rate, p50_ms, p95_ms, p99_ms } = service;
  return (
    <>
      <span>{roundForDisplay(rpm)} rpm</span>
      <span className={error_rate > MAX_CALM_ERROR_RATE ? "is-firing" : ""}>
        {roundForDisplay(error_rate)}% errors
      </span>
      <span>
        p50 {roundForDisplay(p50_ms)} · p95 {roundForDisplay(p95_ms)} · p99 {roundForDisplay(p99_ms)} ms
      </span>
    </>
  );
};

/**
 * A single error marks an operation, as this is a count and not a rate. One error in 5000 requests
 * is marked here, though as a service's rate 0.02 per cent would be calm.
 */
const Operations = ({ service }: { service: ApmService }) => (
  <ul className="obs-operations">
    {service.operations.map(({ name, requests, errors, p95_ms }) => (
      <li key={name}>
        <span>{name}</span>
        <span>{requests} req</span>
        <span className={errors ? "is-firing" : ""}>{errors} errors</span>
        <span>p95 {roundForDisplay(p95_ms)} ms</span>
      </li>
    ))}
  </ul>
);
