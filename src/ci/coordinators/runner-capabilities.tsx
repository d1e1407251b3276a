import { Badge } from "@/ui/controls/badge";

/** What the runners of a CI service are, and how workflows choose among them. */
export function RunnerCapabilities({
  families,
  selectors,
}: {
  families: readonly string[];
  selectors: readonly string[];
}) {
  return (
    <div className="flex flex-wrap gap-1.5">
      {families.map((family) => (
        <Badge key={family} title={family}>
          <span className="truncate">{family}</span>
        </Badge>
      ))}
      {selectors.map((selector) => (
        <Badge key={selector} title={selector} variant="outline" className="font-mono">
          <span className="truncate">{selector}</span>
        </Badge>
      ))}
    </div>
  );
}
